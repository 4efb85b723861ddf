#pragma once

#include <utility>
#include <vector>

#include "PolyDescendPairs.h"
#include "QORBVHTree.h"

/// Pairs of objects of two scenes whose boxes are close, or of one scene, there each pair once. The trees are
/// those over the scenes' objects, and the nodes their leaves. Ordered by when the objects were added.
std::vector<std::pair<const QORBVHNodeConst*, const QORBVHNodeConst*>> PolyFindMeetingObjects(
    const QORBVHTree& first, const QORBVHTree* second, const Poly::BoxOverlap& areClose);
