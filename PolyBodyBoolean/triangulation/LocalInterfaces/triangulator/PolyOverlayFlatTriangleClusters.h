#pragma once

#include "PolyOverlayForward.h"

/// Records what a flat triangle implies in the permanent clusters of a conformal overlay, which stays
/// conformal. Both functions throw `Poly::ExceptionHR`.
namespace PolyOverlay {

/// Corners that coincide become one cluster, and so do the sides that then cover each other; the triangle is
/// marked as flat. Where the corners differ, the long side is split at the middle one, which leaves two flat
/// triangles of the first kind. Leaves a triangle alone that has an area or has been judged before.
void MakeDegenerateTrianglePermanent(QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, int triangle);
/// The same by key. With `follow`, also for all triangles that this makes.
void MakeDegenerateTrianglesPermanent(QORPolyBodyOverlay& overlay, const Triangle& triangle, bool follow);

}  // namespace PolyOverlay
