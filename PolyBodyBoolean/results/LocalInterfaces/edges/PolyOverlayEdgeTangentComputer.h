#pragma once

#include <span>

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Gives the direction of an edge of a result at points of the overlay: from the normals of the two faces
/// that meet there, or from the tangents of an operand's edge.
class EdgeTangentComputer {
 public:
  void Reset() { *this = {}; }

  /// Binds to two faces that have normals; if they are not both faces, to the first that is an edge with
  /// tangents. Either may be null. Returns false, and is bound to nothing, when the cells give no tangents.
  bool SetCells(QORPolyOverlayCell* a, QORPolyOverlayCell* b);
  /// The same for one or two cells; false for any other number.
  bool SetCellsFromSet(std::span<QORPolyOverlayCell* const> cells);

  /// Between faces the tangent is the cross product of their normals; it is not made unit. S_FALSE, with the
  /// zero vector, when nothing is bound.
  HRESULT ComputeTangent(const QORPolyOverlayPoint* point, QORMathVector& tangent) const;
  /// Returns -1 when the segment runs against the tangent at its beginning, else +1.
  int GetSegmentOrientation(const QORPolyOverlaySegment* segment) const;

 private:
  const QORPolyOverlayFace* _faces[2] = {};
  const QORPolyOverlayEdge* _edge = nullptr;
};

}  // namespace PolyOverlay
