#pragma once

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "QORResult.h"

namespace Poly {

/// The A* search for the cheapest path from `start` to `goal`. Of equally promising nodes the smaller one is
/// taken first, so nodes must have an order that does not depend on addresses.
///
/// `neighbours(node, map)` fills a `std::map<Node, Cost>` with the costs of the steps from a node and returns
/// a code; `heuristic(node)` estimates the cost from there to the goal. On success the cost is written and
/// the path, with both ends, is appended when one is asked for. S_FALSE when every path costs more than
/// `bound`, and when `neighbours` fails.
template <class Node, class Cost, class Neighbours, class Heuristic>
HRESULT AStar(const Node& start, const Node& goal, const Neighbours& neighbours, const Heuristic& heuristic,
              const Cost& bound, Cost& cost, std::vector<Node>* path) {
  struct Record {
    Cost estimate, spent;
    Node parent;
  };
  std::map<Node, Record> records{{start, {heuristic(start), Cost(), start}}};
  std::set<std::pair<Cost, Node>> open{{records.at(start).estimate, start}};
  std::map<Node, Cost> steps;

  while (!open.empty() && open.begin()->first <= bound) {
    const Node current = open.begin()->second;
    open.erase(open.begin());
    const Cost spent = records.at(current).spent;
    if (current == goal) {
      cost = spent;
      if (!path) return S_OK;
      const std::size_t first = path->size();
      for (Node node = goal; node != start; node = records.at(node).parent) path->push_back(node);
      path->push_back(start);
      std::reverse(path->begin() + first, path->end());
      return S_OK;
    }

    steps.clear();
    if (FAILED(neighbours(current, steps))) break;
    for (const auto& [node, step] : steps) {
      const auto known = records.find(node);
      const bool isNew = known == records.end();
      if (!isNew && known->second.spent <= spent + step) continue;
      const Cost estimate = isNew ? heuristic(node) : known->second.estimate;
      if (!isNew) open.erase({known->second.spent + estimate, node});
      records.insert_or_assign(node, Record{estimate, spent + step, current});
      open.emplace(spent + step + estimate, node);
    }
  }
  return S_FALSE;
}

}  // namespace Poly
