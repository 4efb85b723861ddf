#pragma once

#include <array>
#include <span>
#include <vector>

#include "PolyOverlayForward.h"

namespace Poly::HWO {

/// Tells for each triangle whether it is part of a closed surface, alone or with some of the others. A disc
/// across the hole of a ring is not, although all its border is on the ring.
/// The triangles must not cross each other. Where they meet along very many curves, all count as closed.
std::vector<bool> FindClosedSurfaces(std::span<const std::array<PolyOverlay::Tip, 3>> triangles);

}  // namespace Poly::HWO
