#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace Poly::Overlay {

/// Of the two triangles of each patch, lets the one with the smaller key absorb the other: it takes over its
/// jumps of the winding numbers and its filiation, and the other goes out of play. A pair of which one is
/// absorbed already or is flat stays as it is. Stops at the first failure.
HRESULT ProcessOverlappingTriangles(QORPolyBodyOverlay& overlay, bool removePatches);

}  // namespace Poly::Overlay
