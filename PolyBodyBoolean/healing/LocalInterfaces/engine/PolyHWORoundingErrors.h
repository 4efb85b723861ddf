#pragma once

#include "PolyOverlayForward.h"

namespace Poly::HWO {

/// Returns true if a closed surface touches or crosses itself, but only within rounding at the borders of its
/// triangles. So does the union of two blocks in a row that stand aslant: their sides lie in common planes,
/// and the exact points of the cuts there were rounded in the end. To cut it once more may make as many new
/// points, which are rounded, too. So it would grow with each healing, until one refuses it.
bool HasOnlyRoundingErrors(QORPolyBodyOverlay& overlay);

}  // namespace Poly::HWO
