#pragma once

#include <functional>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "QORMathPoint.h"
#include "QORPolyBody.h"

class QORPolyExactArithmetic;

/// Orders the cells of one body as they were created.
struct QORCellTagComparator {
  bool operator()(const QORPolyCell* a, const QORPolyCell* b) const { return a->GetTag() < b->GetTag(); }
};

/// Sorts the faces of a volume of a result into shells.
namespace PolyOverlay {

/// The faces of a volume, each with +1 when its normal points INTO the volume and -1 when it points out of
/// it.
using VolumeFaces = std::map<QORPolyFace*, int, QORCellTagComparator>;
/// The numbers of the volumes on the two sides of each face.
using FaceSides = std::unordered_map<const QORPolyFace*, std::pair<int, int>>;
/// Faces in order of creation.
using Shell = std::vector<QORPolyFace*>;

/// Full faces are those with the same volume on both sides, or without an entry in `sides`. The others are
/// appended to `shells`: at each edge a shell goes on with the face that comes next when turning through the
/// volume. `ok` is set to false, and the work ends, when a shell does not close. Always answers S_OK.
HRESULT GetFullFacesAndShells(const QORPolyExactArithmetic& exact, int volume, const VolumeFaces& faces,
                              const FaceSides& sides, std::vector<Shell>& shells, Shell& fullFaces, bool& ok);

/// Returns the face with which the shell of `face` goes on at the edge, or null when there is none. A face
/// that has several triangles on the edge is its own successor.
QORPolyFace* NextFaceAroundEdge(const QORPolyExactArithmetic& exact, QORPolyFace* face,
                                const QORPolyEdge* edge, const VolumeFaces& faces,
                                const std::function<bool(const QORPolyFace*)>& isFull);

/// Gives the third corner of a triangle of the face on the bar between the vertices `v` and `w` of the edge's
/// curve, and how many such triangles there are; `which` counts them from 1. The orientation is +1 when the
/// triangle runs from `v` to `w`.
HRESULT GetFaceWingPoint(const QORPolyEdge* edge, const QORPolyFace* face, int v, int w, unsigned which,
                         QORMathPoint& wing, int& orientation, unsigned& nbTriangles);

/// Returns the position of a vertex of the edge's curve, or the origin when there is none.
QORMathPoint GetEdgeVertexPosition(const QORPolyEdge* edge, int vertex);

}  // namespace PolyOverlay
