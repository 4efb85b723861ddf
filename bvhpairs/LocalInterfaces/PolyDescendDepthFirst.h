#pragma once

#include <utility>
#include <vector>

#include "QORBVHNodeConst.h"

/// Descends two trees on the calling thread, so that the first pair is reached after a few steps;
/// Poly::DescendPairs is for who needs them all. Nodes are split, the larger one first, until they are leaves
/// or `isFinal(node)`. `mayMeet(a, b)` prunes, `visit(a, b)` gets what is left. False when `visit` ended the
/// descent by answering false.
template <class IsFinal, class MayMeet, class Visit>
bool PolyDescendDepthFirst(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                           const IsFinal& isFinal, const MayMeet& mayMeet, const Visit& visit) {
  const auto sizeToSplit = [&](const QORBVHNodeConst& node) {
    const QORPolyBoxf& box = node.GetBox();
    return node.IsLeaf() || isFinal(node)
               ? -1.0f
               : (box.high[0] - box.low[0]) + (box.high[1] - box.low[1]) + (box.high[2] - box.low[2]);
  };
  std::vector<std::pair<const QORBVHNodeConst*, const QORBVHNodeConst*>> left{{&first, &second}};
  while (!left.empty()) {
    const auto [a, b] = left.back();
    left.pop_back();
    if (!mayMeet(*a, *b)) continue;
    const float sizeOfA = sizeToSplit(*a), sizeOfB = sizeToSplit(*b);
    if (sizeOfA < 0 && sizeOfB < 0) {
      if (!visit(*a, *b)) return false;
    } else if (sizeOfA >= sizeOfB) {
      for (const QORBVHNodeConst& child : a->GetChildren()) left.emplace_back(&child, b);
    } else {
      for (const QORBVHNodeConst& child : b->GetChildren()) left.emplace_back(a, &child);
    }
  }
  return true;
}
