/*
 * Keeps contact points in a sorted list without duplicates, so that a point can be named by its
 * place there, and chains bars between such places to open or closed polylines. Points must be
 * sorted before they are looked up.
 */
#include "ContactCurves.h"

#include <algorithm>
#include <deque>
#include <map>

namespace PolyOverlay::CellContact {

void SortPoints(std::vector<ContactPoint>& points) {
  std::ranges::sort(points, [](const ContactPoint& a, const ContactPoint& b) { return a < b; });
  points.erase(std::unique(points.begin(), points.end()), points.end());
}

int FindPoint(const std::vector<ContactPoint>& points, const ContactPoint& point) {
  const auto place = std::lower_bound(points.begin(), points.end(), point);
  return place != points.end() && *place == point ? static_cast<int>(place - points.begin()) : -1;
}

void CurveBuilder::SortBars() {
  // `AddBar` puts the lower point first, so a bar entered from either end becomes the same pair.
  // Left in, duplicates would look like branches.
  std::ranges::sort(_bars);
  _bars.erase(std::unique(_bars.begin(), _bars.end()), _bars.end());
}

bool CurveBuilder::HasBranches() {
  SortBars();
  std::map<int, int> nbBars;
  for (const auto& [a, b] : _bars)
    if (++nbBars[a] > 2 || ++nbBars[b] > 2) return true;
  return false;
}

std::vector<QORPolyBodyCellContact::CurveGeo> CurveBuilder::Build() {
  SortBars();
  /// The bars at each point, the one to the lowest point first.
  std::map<int, std::vector<int>> barsAt;
  for (int i = 0; i < std::ssize(_bars); ++i) {
    barsAt[_bars[i].first].push_back(i);
    barsAt[_bars[i].second].push_back(i);
  }
  std::vector<bool> isUsed(_bars.size());
  std::vector<QORPolyBodyCellContact::CurveGeo> curves;
  // Walks from the start in one direction, then in the other, until a point has no second bar or
  // is a branching. Bars 0-1, 1-2, 2-3 give 3, 2, 1, 0. With 0-1, 0-2, 1-2 the walk comes back to
  // 0, which gives 2, 1, 0, closed, without repeating the start.
  const auto build = [&](int start) {
    std::deque<int> chain = {start};
    bool isClosed = false;
    for (const bool atFront : {true, false})
      while (!isClosed) {
        const int from = atFront ? chain.front() : chain.back();
        const std::vector<int>& bars = barsAt[from];
        if (from != start && bars.size() != 2) break;
        const auto next = std::ranges::find_if(bars, [&](int bar) { return !isUsed[bar]; });
        if (next == bars.end()) break;
        isUsed[*next] = true;
        const int to = _bars[*next].first == from ? _bars[*next].second : _bars[*next].first;
        isClosed = to == start;
        if (isClosed) break;
        atFront ? chain.push_front(to) : chain.push_back(to);
      }
    curves.push_back({{chain.begin(), chain.end()}, isClosed});
  };
  // Starting at the lowest point with an unused bar makes the result independent of the order of
  // entry.
  for (const auto& [point, bars] : barsAt)
    if (bars.size() <= 2 && std::ranges::any_of(bars, [&](int bar) { return !isUsed[bar]; })) build(point);
  // What is left joins two branchings.
  for (int i = 0; i < std::ssize(_bars); ++i)
    if (!isUsed[i]) curves.push_back({{_bars[i].first, _bars[i].second}, false});
  return curves;
}

}  // namespace PolyOverlay::CellContact
