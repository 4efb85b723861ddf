#pragma once

#include <functional>
#include <map>
#include <set>

#include "QORResult.h"

namespace PolyOverlay {

/// How a node was reached by the shortest way.
struct DijkstraStep {
  int arc = 0;  ///< leads back towards the source; 0 at the source
  double distance = 0;
};
/// By node. Nodes that were not reached have no entry.
using DijkstraResult = std::map<int, DijkstraStep>;

/// Finds the shortest ways from `source`; none of them leads through `target`. `neighbours` fills the set
/// with the arcs at a node, and its failure ends the search. `mate` returns the other end of an arc.
HRESULT DijkstraSearch(int source, int target,
                       const std::function<HRESULT(int node, std::set<int>& arcs)>& neighbours,
                       const std::function<int(int arc, int node)>& mate,
                       const std::function<double(int arc)>& weight, DijkstraResult& result);

}  // namespace PolyOverlay
