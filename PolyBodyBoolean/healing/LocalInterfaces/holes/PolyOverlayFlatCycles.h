#pragma once

#include <vector>

#include "PolyOverlayHoleCycles.h"

namespace PolyOverlay {

/// Finds cycles that lie in one plane, but for rounding, and not beside each other. A flat face that is
/// missing around a bore has left such cycles, and needs one lid for all of them: a lid over its outline
/// alone would close the bore, too. Each list has the numbers of two or more cycles.
std::vector<std::vector<int>> FindCyclesInOnePlane(const QORPolyBodyOverlay& overlay,
                                                   const std::vector<HoleCycle>& cycles, double rounding);

/// Returns the cycle so that it runs against most of the triangles at its bars, as a lid there has to.
HoleCycle TurnAgainstSheet(const QORPolyBodyOverlay& overlay, const HoleCycle& cycle);

}  // namespace PolyOverlay
