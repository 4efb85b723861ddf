#pragma once

#include <algorithm>
#include <vector>

#include "PolySortUnique.h"

/// Points that bars join one after the other.
struct BarChain {
  std::vector<int> points;
  bool isRing;  ///< a further bar leads from the last point to the first, and nothing ends there
};

/// Joins bars, given by the numbers of their ends from 0 on, to chains. A chain ends where other than two
/// bars meet, and where `goesOn(before, point, after)` denies it. Open chains come first, each from its lower
/// end, in the order of those ends, then rings from their lowest points. Bars that stand several times count
/// once.
template <class GoesOn>
std::vector<BarChain> JoinBars(const std::vector<std::pair<int, int>>& bars, GoesOn goesOn) {
  std::vector<std::pair<int, int>> links;  // both ways, sorted
  for (const auto& [a, b] : bars) {
    links.emplace_back(a, b);
    links.emplace_back(b, a);
  }
  Poly::SortUnique(links);
  std::vector<std::size_t> start(links.empty() ? 1 : links.back().first + 2);
  for (const auto& link : links) ++start[link.first + 1];
  for (std::size_t i = 1; i < start.size(); ++i) start[i] += start[i - 1];
  const auto isEnd = [&](int point) {
    const std::size_t first = start[point];
    return start[point + 1] - first != 2 || !goesOn(links[first].second, point, links[first + 1].second);
  };

  std::vector<bool> walked(links.size());
  std::vector<BarChain> chains;
  const auto walk = [&](std::size_t link) {
    BarChain& chain = chains.emplace_back(BarChain{{links[link].first}, false});
    for (;;) {
      const auto [from, to] = links[link];
      walked[link] = true;
      walked[std::lower_bound(links.begin(), links.end(), std::pair(to, from)) - links.begin()] = true;
      const bool ends = isEnd(to);
      if (to == chain.points.front() && !ends) {
        chain.isRing = true;
        return;
      }
      chain.points.push_back(to);
      if (ends) return;
      link = start[to] + (links[start[to]].second == from);
    }
  };
  for (const bool open : {true, false})
    for (std::size_t link = 0; link < links.size(); ++link)
      if (!walked[link] && (!open || isEnd(links[link].first))) walk(link);
  return chains;
}
