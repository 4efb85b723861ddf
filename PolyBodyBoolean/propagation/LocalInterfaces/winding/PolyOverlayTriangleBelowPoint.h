#pragma once

#include "PolyFunctionRef.h"
#include "QORPolyOverlayTriangleKDTree.h"

namespace PolyOverlay {

/// Finds the first triangle that `accept` lets pass on the ray from a point towards -z. Triangles that stand
/// upright or have the point as a corner are never met; one that holds the point is. Where the ray meets an
/// edge or a vertex, the answer is the uppermost triangle there, whichever the search met first. An absorbed
/// triangle is replaced by the one that stands for it.
///
/// Returns S_FALSE when there is none, and E_FAIL while the tree has edits to apply. It reads the positions
/// as they are rounded, changes nothing, and may run on several threads at once.
HRESULT FindTriangleBelowPoint(const QORPolyOverlayTriangleKDTree& tree, const QORMathPoint& point,
                               Triangle& found, Poly::FunctionRef<bool(const Triangle&)> accept);

}  // namespace PolyOverlay
