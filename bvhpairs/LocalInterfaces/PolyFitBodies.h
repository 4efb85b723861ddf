#pragma once

#include <optional>

#include "PolyFittedPair.h"
#include "PolyPlacedBody.h"

namespace Poly::Clashes {

/// Null unless all leaves of the tree hold triangles of faces, and no more than can be fitted.
const PolyFittedTree* GetFittedTree(const QORBVHTree& tree);
/// Appends three corners for each triangle of such a leaf, in the frame of the tree.
void AppendCorners(const QORBVHNodeConst& leaf, std::vector<QORMathPoint>& corners);

/// The fitted boxes of two placed bodies. No bound exceeds the distance of the triangles as they are rounded
/// in the world. None unless both trees hold triangles of faces and both placements keep lengths.
std::optional<PolyFittedPair> FitBodies(const PolyPlacedBody& first, const PolyPlacedBody& second);

}  // namespace Poly::Clashes
