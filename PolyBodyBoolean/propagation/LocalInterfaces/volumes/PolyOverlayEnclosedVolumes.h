#pragma once

#include <vector>

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// What each operand encloses as its triangles lie and count now; 0 for those that are no solids.
std::vector<double> GetEnclosedVolumes(const QORPolyBodyOverlay& overlay);

/// Returns true if a solid has lost most of its volume between two calls of `GetEnclosedVolumes`.
bool IsSolidCrushed(const std::vector<double>& before, const std::vector<double>& after);

}  // namespace PolyOverlay
