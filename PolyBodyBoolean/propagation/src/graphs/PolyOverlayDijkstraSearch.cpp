/*
 * Finds shortest ways from a source with a queue ordered by distance, storing for each node
 * reached the arc by which it was last improved. Ways don't go on beyond the target, and a target
 * that can't be reached gets no entry in the result.
 */
#include "PolyOverlayDijkstraSearch.h"

#include <limits>
#include <queue>
#include <vector>

HRESULT PolyOverlay::DijkstraSearch(int source, int target,
                                    const std::function<HRESULT(int node, std::set<int>& arcs)>& neighbours,
                                    const std::function<int(int arc, int node)>& mate,
                                    const std::function<double(int arc)>& weight, DijkstraResult& result) {
  using Entry = std::pair<double, int>;
  std::priority_queue<Entry, std::vector<Entry>, std::greater<>> front;
  result = {{source, {}}};
  front.push({0, source});
  while (!front.empty()) {
    const auto [distance, node] = front.top();
    front.pop();
    // A node improved from 5 to 3 is queued twice, and the entry with 5 is dropped here.
    if (node == target || distance > result[node].distance) continue;

    std::set<int> arcs;
    if (const HRESULT code = neighbours(node, arcs); FAILED(code)) return code;
    for (const int arc : arcs) {
      const int next = mate(arc, node);
      const double through = distance + weight(arc);
      DijkstraStep& step =
          result.try_emplace(next, DijkstraStep{arc, std::numeric_limits<double>::max()}).first->second;
      if (through >= step.distance) continue;
      step = {arc, through};
      front.push({through, next});
    }
  }
  return S_OK;
}
