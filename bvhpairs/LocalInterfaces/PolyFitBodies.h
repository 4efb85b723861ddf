#pragma once

#include <optional>

#include "PolyFittedPair.h"
#include "PolyPlacedBody.h"

namespace Poly::Clashes {

/// The fitted boxes of two placed bodies. No bound exceeds the distance of the triangles as they are rounded
/// in the world. None unless both trees hold triangles of faces and both placements keep lengths.
std::optional<PolyFittedPair> FitBodies(const PolyPlacedBody& first, const PolyPlacedBody& second);

}  // namespace Poly::Clashes
