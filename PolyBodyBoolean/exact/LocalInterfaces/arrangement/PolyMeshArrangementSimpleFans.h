#pragma once

#include <vector>

#include "PolyThreadMode.h"

namespace Poly::MeshArrangement {

struct MeshAccess;

/// Tells by point whether its triangles are proven to go around it exactly once, side by side, as they do at
/// nearly every point of a sound surface. Two of those have nothing in common but the corners and the edge
/// that they share: one proof for each point spares the search most of its pairs, and in flat places the
/// dearest. `isAsked` tells by point which ones are of interest; empty: all.
std::vector<char> FindSimpleFans(const MeshAccess& mesh, ThreadMode mode,
                                 const std::vector<char>& isAsked = {});

}  // namespace Poly::MeshArrangement
