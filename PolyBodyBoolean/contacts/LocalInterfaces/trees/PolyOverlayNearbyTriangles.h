#pragma once

#include <span>
#include <vector>

#include "PolyOverlayKeys.h"

class QORPolyBodyOverlay;

namespace PolyOverlay {

/// Returns, in ascending order, at least the triangles of the overlay whose boxes meet the box of a given
/// one.
std::vector<Triangle> CollectNearbyTriangles(const QORPolyBodyOverlay& overlay,
                                             std::span<const Triangle> triangles);

}  // namespace PolyOverlay
