#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

/// A triangle whose corners lie on one line has no area, but its sides cover each other. The overlay records
/// that as contacts within the triangle, so that the triangles on both sides of it become neighbours.
namespace PolyOverlay {

/// Marks the triangle as flat, and joins the corners that coincide, or the middle corner and the long side,
/// with the segments that follow. With `snap` the contacts are made between tips at once.
HRESULT AddDegenerateTriangleContacts(QORPolyBodyOverlay& overlay, const Triangle& triangle, bool snap);

}  // namespace PolyOverlay
