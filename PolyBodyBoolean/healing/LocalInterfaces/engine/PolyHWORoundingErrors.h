#pragma once

#include "PolyOverlayForward.h"

namespace Poly::HWO {

/// Returns true if a closed surface crosses itself, but only within rounding at the borders of its triangles.
/// So does that of a healed solid whose exact points were rounded in the end. To cut it once more may make as
/// many new points that are rounded.
bool HasOnlyRoundingErrors(QORPolyBodyOverlay& overlay);

}  // namespace Poly::HWO
