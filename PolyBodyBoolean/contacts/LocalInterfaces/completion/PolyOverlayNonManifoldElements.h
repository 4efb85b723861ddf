#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

// Where the mesh of one face is not manifold, nothing touches it, and so no stage would notice. These passes
// give such places a contact of their own. The result does not depend on the number of threads.
namespace PolyOverlay {

/// Adds a segment on each bar inside a face that has three or more triangles in play. This and the next
/// function throw `Poly::ExceptionHR`.
void AddNonManifoldBars(QORPolyBodyOverlay& overlay);
/// Adds a point on each vertex inside a face whose triangles do not make one fan.
void AddNonManifoldVertices(QORPolyBodyOverlay& overlay);
/// Both, in this order.
HRESULT AddNonManifoldElements(QORPolyBodyOverlay& overlay);

/// Returns true if the triangles of the face around the vertex make one open or closed fan, however they
/// turn, or if there are none.
bool HasSingleFan(const QORPolyOverlayFace* face, int vertex);

}  // namespace PolyOverlay
