#pragma once

#include <utility>
#include <vector>

#include "QORBVHTreeSet.h"
#include "QORMathBox.h"
#include "QORPolyBody.h"
#include "QORRawColl.h"

namespace Poly::Planning {

using PlacedBodies = std::vector<std::pair<zul::SharedPtr<QORPolyBody>, QORMathTransformation>>;

/// Appends the bodies that a tree holds, breadth first, each with its position in the tree and then `outer`.
void CollectTreeBodies(const QORBVHTree& tree, PlacedBodies& bodies, const QORMathTransformation& outer = {});

/// Returns a corner of the box by its number from 0 to 7: x is high with bit 4, y with bit 2, z with bit 1.
inline QORMathPoint GetCorner(const QORMathBox& box, int corner) {
  const QORMathPoint &low = box.GetLow(), &high = box.GetHigh();
  return {corner & 4 ? high.x : low.x, corner & 2 ? high.y : low.y, corner & 1 ? high.z : low.z};
}

/// Returns true if a list of objects names this one. An empty list names all.
inline bool Names(const QORRawCollint& ids, int id) { return ids.IsEmpty() || ids.Locate(id) != 0; }

}  // namespace Poly::Planning
