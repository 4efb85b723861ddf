#pragma once

#include <algorithm>
#include <span>

#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "PolySmallVector.h"
#include "QORPolyBody.h"

class QORPolyBodyNaryObserver;

namespace PolyOverlay {

struct OrientedTriangle;
class RoundedSurface;
class TipTriangleIterator;

/// The overlay cells from which a vertex or an edge comes.
using OriginCells = KeySet<QORPolyOverlayCell*>;
/// The faces of a result around a tip or a bar.
using ResultFaces = KeySet<QORPolyFace*>;

/// A triangle of the result along a bar.
struct BarUse {
  QORPolyFace* face = nullptr;
  int vertex[2] = {0, 0};  ///< the ends of the bar in the mesh of that face
  int direction = 0;       ///< +1 when the overlay's triangle runs from the first end to the second, else -1

  void Reverse() {
    std::swap(vertex[0], vertex[1]);
    direction = -direction;
  }
};
using BarUses = Poly::SmallVector<BarUse, 2>;

/// A result body while it is being built, and the ways that lead from the overlay into it. The builders of
/// its faces, edges, vertices and volumes all work on this one object.
class ResultAssembly {
 public:
  explicit ResultAssembly(QORPolyBodyOverlay& source) : overlay(source) {}

  /// Whether the cell belongs to an operand that takes part in the result.
  bool IsKept(const QORPolyOverlayCell* cell) const;
  /// Whether the cell is kept and has just the geometry that it has in the caller's body.
  bool IsUnedited(const QORPolyOverlayCell* cell) const;

  /// Returns the face into which a triangle has gone, or null.
  static QORPolyFace* GetResultFace(const OrientedTriangle& triangle);
  /// Returns the number, in the mesh of a result face, of a vertex of the overlay face that it was made from.
  /// The vertex must have a tip or lie on an edge or vertex of its operand; for others the answer may be 0.
  int GetResultVertex(const QORPolyFace* face, int vertex) const;
  /// Appends the uses of those of the triangles around a bar that are in the result.
  void AppendBarUses(std::span<const OrientedTriangle> around, BarUses& uses) const;

  /// Gives the vertex that the result has at the first corner of these triangles, and puts it on all their
  /// result faces. S_OK when it is new, S_FALSE when it was there or when no triangle is in the result (then
  /// it is null), E_FAIL when two faces have different vertices there. With `mayMake` false no new one is
  /// made.
  HRESULT GetOrMakeFaceVertex(const TipTriangleIterator& around, QORPolyVertex*& vertex, bool mayMake = true);

  /// Makes an edge along a chain of bars, with a line in each face of the first bar. The uses of each bar
  /// must run in the direction of the chain. There is a tangent for each point, or none at all. The edge is
  /// null when the first bar has no use.
  HRESULT MakeFaceEdge(std::span<const BarUses> chain, QORPolyVertex* start, QORPolyVertex* end,
                       std::span<const QORMathVector> tangents, QORPolyEdge*& edge);

  /// Tell the observer, if there is one, of a finished cell.
  void ReportVertex(QORPolyVertex* vertex, const OriginCells& origins) const;
  void ReportEdge(QORPolyEdge* edge, const OriginCells& origins) const;
  /// Tells that an edge which has just been reported repeats an operand's edge: with +1 in the same
  /// direction.
  void ReportUneditedEdge(QORPolyEdge* edge, const QORPolyOverlayCell* origin, int orientation) const;

  /// Notes on the body, or on a mesh that was made for one of its faces, that a tolerant overlay has made it.
  /// Does nothing when the options do not let the overlay vouch for its results.
  template <class BodyOrMesh>
  void PutCertificate(BodyOrMesh& object) const;

  QORPolyBodyOverlay& overlay;
  zul::SharedPtr<QORPolyBody> body;
  QORPolyBodyNaryObserver* observer = nullptr;
  const RoundedSurface* surface = nullptr;  ///< what has changed since the cut, or null
  QORSetOfInt keptOperands;                 ///< by index
  bool rebuildsOperand = false;             ///< contacts are ignored
  bool hasSeam = false;                     ///< some edge has the same face on both sides
  /// The tables behind `GetResultVertex`. A face without one has the numbers of its overlay face.
  Poly::Map<const QORPolyFace*, QORMapOfIntToInt> vertexMaps;
};

/// Returns true if two small sets have the same members.
template <class Set>
bool HaveSameMembers(const Set& a, const Set& b) {
  return a.Size() == b.Size() &&
         std::all_of(a.begin(), a.end(), [&](const auto& member) { return b.Contains(member); });
}

}  // namespace PolyOverlay
