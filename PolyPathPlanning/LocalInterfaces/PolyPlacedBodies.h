#pragma once

#include <utility>
#include <vector>

#include "QORBVHTreeSet.h"
#include "QORPolyBody.h"
#include "QORRawColl.h"

namespace Poly::Planning {

using PlacedBodies = std::vector<std::pair<zul::SharedPtr<QORPolyBody>, QORMathTransformation>>;

/// Appends the bodies that a tree holds, breadth first, each with its position in the tree and then `outer`.
void CollectTreeBodies(const QORBVHTree& tree, PlacedBodies& bodies, const QORMathTransformation& outer = {});

/// Whether a list of objects names this one; an empty list names all.
inline bool Names(const QORRawCollint& ids, int id) { return ids.IsEmpty() || ids.Locate(id) != 0; }

}  // namespace Poly::Planning
