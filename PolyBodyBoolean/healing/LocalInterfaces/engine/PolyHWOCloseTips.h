#pragma once

#include <vector>

#include "PolyOverlayKeys.h"

class QORPolyBodyOverlay;

namespace Poly::HWO {

/// Returns the tips of the overlay that have another one within the distance, in their order, and perhaps
/// some more. In a nearly sound mesh these are so few that this is much quicker than a tree over all.
std::vector<PolyOverlay::Tip> CollectCloseTips(const QORPolyBodyOverlay& overlay, double distance);

}  // namespace Poly::HWO
