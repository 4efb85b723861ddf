#pragma once

#include "QORBVHTree.h"

/// The slabs of all nodes of a body's tree, in the tree's frame. Made once for each tree, in time that grows
/// with the body; those of edges say nothing.
const std::vector<QORBVHSlab>& GetSlabs(const QORBVHTree& tree);

/// Sums up normals of surfaces that may be turned either way.
inline void AddNormal(const QORMathVector& normal, QORMathVector& sum) {
  sum += normal * sum < 0 ? -normal : normal;
}

/// The largest v * p of the points p in both volumes of a node, or more.
double GetReach(const QORPolyBoxf& box, const QORBVHSlab& slab, const QORMathVector& v);
