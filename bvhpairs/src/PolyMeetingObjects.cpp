#include "PolyMeetingObjects.h"

#include <algorithm>

std::vector<std::pair<const QORBVHNodeConst*, const QORBVHNodeConst*>> PolyFindMeetingObjects(
    const QORBVHTree& first, const QORBVHTree* second, const Poly::BoxOverlap& areClose) {
  struct Pair {
    int places[2];
    const QORBVHNodeConst* leaves[2];
  };
  using Pairs = std::vector<Pair>;
  const auto add = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Pairs& pairs) {
    if (!second && &a == &b) return;
    Pair pair{{first.GetItems(a)[0].number, (second ? *second : first).GetItems(b)[0].number}, {&a, &b}};
    if (!second && pair.places[1] < pair.places[0])
      std::swap(pair.places[0], pair.places[1]), std::swap(pair.leaves[0], pair.leaves[1]);
    pairs.push_back(pair);
  };
  Pairs all;
  for (const Pairs& part :
       second ? Poly::DescendPairs<Pairs>(*first.GetRoot(), *second->GetRoot(), areClose, add,
                                          Poly::CallingThread)
              : Poly::DescendPairs<Pairs>(*first.GetRoot(), areClose, add, Poly::CallingThread))
    all.insert(all.end(), part.begin(), part.end());
  std::sort(all.begin(), all.end(), [](const Pair& a, const Pair& b) {
    return std::pair(a.places[0], a.places[1]) < std::pair(b.places[0], b.places[1]);
  });

  std::vector<std::pair<const QORBVHNodeConst*, const QORBVHNodeConst*>> result;
  result.reserve(all.size());
  for (const Pair& pair : all) result.emplace_back(pair.leaves[0], pair.leaves[1]);
  return result;
}
