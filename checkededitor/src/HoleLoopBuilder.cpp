/*
 * Splits a group of directed bars into closed loops, pass by pass. A pass links bars into chains
 * through points with one way in and one way out, closes chains that return to their start, and
 * joins the two chains left at a junction when a closed loop has used up its other bars. Closed
 * chains become loops, and the remaining bars go into the next pass.
 */
#include "HoleLoopBuilder.h"

namespace Poly::CheckedEditor {

HRESULT HoleLoopBuilder::BuildBarGraph(const std::vector<Bar>& bars) {
  _points.clear();
  _chains.clear();
  _pointChains.clear();
  _queue.clear();
  for (const Bar& bar : bars) {
    _points[bar.first].outgoing.insert(bar);
    _points[bar.second].incoming.insert(bar);
  }
  // Closed loops enter a point as often as they leave it, so an unbalanced point rules out a full
  // split.
  for (const auto& [point, junction] : _points)
    if (junction.outgoing.size() != junction.incoming.size()) return E_FAIL;
  return S_OK;
}

// Walks back from start, then forward, and takes the simple points it passes out of _points. If
// the walk back returns to start, the loop is complete and the forward walk would add its bars
// twice: for 1-2-3-1 from 1 it collects 3-1, 2-3, 1-2. The bars are therefore not in path order.
HoleLoopBuilder::Chain HoleLoopBuilder::TraceChain(Point start) {
  const auto takeIfSimple = [this](Point point) {
    const auto found = _points.find(point);
    return found != _points.end() && found->second.outgoing.size() == 1 ? _points.extract(found)
                                                                        : decltype(_points)::node_type();
  };
  const auto first = takeIfSimple(start);
  Chain chain{{}, *first.mapped().incoming.begin(), *first.mapped().outgoing.begin()};
  chain.bars.push_back(chain.firstBar);
  while (const auto before = takeIfSimple(chain.firstBar.first))
    chain.bars.push_back(chain.firstBar = *before.mapped().incoming.begin());
  if (chain.firstBar.first == start) {
    chain.lastBar = chain.bars.front();
    return chain;
  }
  chain.bars.push_back(chain.lastBar);
  while (const auto after = takeIfSimple(chain.lastBar.second))
    chain.bars.push_back(chain.lastBar = *after.mapped().outgoing.begin());
  return chain;
}

void HoleLoopBuilder::Register(std::size_t chain) {
  _pointChains[_chains[chain].firstBar.first].push_back(chain);
  _pointChains[_chains[chain].lastBar.second].push_back(chain);
}

HRESULT HoleLoopBuilder::TraceChains() {
  // Tracing removes points from the map, so the simple ones are listed before it starts.
  std::vector<Point> simple;
  for (const auto& [point, junction] : _points)
    if (junction.outgoing.size() == 1) simple.push_back(point);
  for (const Point point : simple)
    if (_points.contains(point)) _chains.push_back(TraceChain(point));

  // The bars between two junctions are chains by themselves.
  for (const auto& [point, junction] : _points)
    for (const Bar& bar : junction.outgoing)
      if (_points.contains(bar.second)) _chains.push_back({{bar}, bar, bar});

  for (std::size_t chain = 0; chain < _chains.size(); ++chain) {
    if (!_chains[chain].IsClosed())
      Register(chain);
    else if (FAILED(CloseChain(_chains[chain])))
      return E_FAIL;
  }
  return S_OK;
}

HRESULT HoleLoopBuilder::CloseChain(const Chain& chain) {
  const auto found = _points.find(chain.firstBar.first);
  if (found == _points.end()) return S_OK;
  Junction& junction = found->second;
  junction.outgoing.erase(chain.firstBar);
  junction.incoming.erase(chain.lastBar);
  if (junction.outgoing.size() != junction.incoming.size()) return E_FAIL;
  // At most one way through is left here, so the two remaining chains can be joined. The point is
  // queued before the entry that holds it is erased.
  if (junction.outgoing.size() <= 1) _queue.push_back(found->first);
  if (junction.outgoing.empty()) _points.erase(found);
  return S_OK;
}

HRESULT HoleLoopBuilder::JoinChainsAt(Point point) {
  std::vector<std::size_t> open;
  // The lists can name chains that have since closed, been absorbed or moved their ends, and can
  // name one twice, so each is checked again.
  for (const std::size_t chain : _pointChains[point])
    if (_chains[chain].IsOpen() && std::find(open.begin(), open.end(), chain) == open.end() &&
        (_chains[chain].firstBar.first == point || _chains[chain].lastBar.second == point))
      open.push_back(chain);
  if (open.size() != 2) return S_OK;

  Chain &host = _chains[open[0]], &other = _chains[open[1]];
  if (host.firstBar.first == point)
    host.firstBar = other.firstBar;
  else
    host.lastBar = other.lastBar;
  host.bars.insert(host.bars.end(), other.bars.begin(), other.bars.end());
  // The emptied chain keeps its slot, because _pointChains refers to chains by index.
  other.bars.clear();
  _points.erase(point);
  if (host.IsClosed()) return CloseChain(host);
  Register(open[0]);
  return S_OK;
}

std::vector<Bar> HoleLoopBuilder::CollectClosedChains() {
  std::vector<Bar> rest;
  for (Chain& chain : _chains) {
    if (chain.IsOpen())
      rest.insert(rest.end(), chain.bars.begin(), chain.bars.end());
    else if (!chain.bars.empty())
      _loops.push_back(std::move(chain.bars));
  }
  return rest;
}

HRESULT HoleLoopBuilder::SplitIntoLoops() {
  // A pass that goes on has found a loop, so the bars become fewer.
  for (std::vector<Bar> bars = _group; !bars.empty(); bars = CollectClosedChains()) {
    if (FAILED(BuildBarGraph(bars)) || FAILED(TraceChains()) || _queue.empty()) return E_FAIL;
    // Joining can close a chain and lengthen the queue, hence the index. In two loops that touch
    // at one point, both chains close there at once and nothing is left to join.
    for (std::size_t i = 0; i < _queue.size(); ++i)
      if (FAILED(JoinChainsAt(_queue[i]))) return E_FAIL;
  }
  return S_OK;
}

// Returns the bars of the group that the loops since _firstLoop have not used in either direction,
// split into connected groups. Bars 1-2, 2-3 and 7-8 left over give two groups.
std::vector<std::vector<Bar>> HoleLoopBuilder::GetLoops() const {
  std::set<Bar> rest(_group.begin(), _group.end());
  for (std::size_t loop = _firstLoop; loop < _loops.size(); ++loop)
    for (const Bar& bar : _loops[loop]) {
      rest.erase(bar);
      rest.erase(Reversed(bar));
    }
  std::map<Point, std::vector<Bar>> barsAt;
  for (const Bar& bar : rest)
    for (const Point end : {bar.first, bar.second}) barsAt[end].push_back(bar);

  std::vector<std::vector<Bar>> groups;
  while (!rest.empty()) {
    std::vector<Bar>& group = groups.emplace_back(1, rest.extract(rest.begin()).value());
    for (std::size_t i = 0; i < group.size(); ++i)
      for (const Point end : {group[i].first, group[i].second})
        for (const Bar& bar : barsAt[end])
          if (rest.erase(bar)) group.push_back(bar);
    std::sort(group.begin(), group.end());
  }
  return groups;
}

}  // namespace Poly::CheckedEditor
