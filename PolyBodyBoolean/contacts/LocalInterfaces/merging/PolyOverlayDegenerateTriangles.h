#pragma once

#include "PolyOverlayKeys.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Marks a triangle without area as flat, and records how its bars overlap each other.
HRESULT AddDegenerateTriangleContacts(QORPolyBodyOverlay& overlay, const Triangle& triangle, bool snap,
                                      bool checkOrbit);

}  // namespace PolyOverlay
