#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayTrianglePropagator.h"

/// Steps from face to face across the edges of an operand, and from bar to bar along its contacts.
namespace PolyOverlay {

using FaceSet = KeySet<QORPolyOverlayFace*>;

/// The edges on the border of a face.
class FaceEdgeCellIterator : public Walk<QORPolyOverlayEdge*, 8> {
 public:
  explicit FaceEdgeCellIterator(const QORPolyOverlayFace* face);
  QORPolyOverlayEdge* GetEdgeCell() const { return IsDone() ? nullptr : Get(); }
};

/// Returns the triangles around the first bar of an edge, as they would be met from one of its faces.
EdgeOrbit GetOrbitOfFirstBar(QORPolyOverlayFace* face, QORPolyOverlayEdge* edge);

/// Fills the set with the face and all that can be reached from it across edges. With a filter, only the
/// faces that it accepts are entered.
HRESULT CollectConnectedFaces(QORPolyOverlayFace* start, FaceSet& faces,
                              Poly::FunctionRef<bool(QORPolyOverlayFace*)> accept = {});

/// Marks what lies across an edge of a face as visited and enters it, unless it was visited before: an
/// untouched face in `faces`, the triangle of another face in `front`, which may be null.
HRESULT PushNeighboursAcrossEdge(QORPolyOverlayFace* face, QORPolyOverlayEdge* edge, FaceSet& faces,
                                 PropagationFront* front);

/// Follows the bars with segments from the representative of `bar` in both directions, as long as just two
/// meet at each tip. The callback gets each bar with the direction of the walk: first -1, from the bar's
/// first tip, then +1. So it gets the representative twice, unless the chain is closed. A walk ends before a
/// bar that a filter refuses, or whose far tip it refuses; empty filters accept all.
HRESULT WalkBarChain(QORPolyOverlayBar* bar, Poly::FunctionRef<bool(QORPolyOverlayTip*)> tipFilter,
                     Poly::FunctionRef<bool(QORPolyOverlayBar*)> barFilter,
                     Poly::FunctionRef<HRESULT(QORPolyOverlayBar*, int direction)> callback);

}  // namespace PolyOverlay
