/*
 * Builds a graph from tips and the bars between them, joins its bars into chains and closes chains
 * that have border bars into cycles of tips. For GetCycles the chains become the arcs of a coarser
 * graph, in which DijkstraSearch looks for the shortest way between the two ends of a seed chain.
 * Nodes, bars and arcs are numbered from 1, so lookups in the lists subtract 1. Cycles are read
 * off by following the links between bars, so linking comes before GetCycles.
 */
#include "PolyOverlayTipGraph.h"

#include <algorithm>

#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMinBars.h"

namespace PolyOverlay {

namespace {

/// A path closes a chain only if it is no longer than this share of it: a longer one may be the chain itself.
constexpr double LongestShortcut = 0.8;

}  // namespace

int TipGraph::GetNode(const Tip& tip) {
  int node = 0;
  if (!_nodes.Locate(tip, node) && SUCCEEDED(_graph.AddNode(node))) _nodes.Insert(tip, node);
  return node;
}

HRESULT TipGraph::AddBar(const Tip& a, const Tip& b, bool isBorder) {
  const int first = GetNode(a), second = GetNode(b);
  // A bar that is there already keeps its first border mark; _isBorder gets one entry per new bar,
  // in step with the bar numbers.
  if (_graph.FindBar(first, second)) return S_OK;
  int bar = 0;
  const HRESULT code = _graph.AddBar(first, second, bar);
  if (SUCCEEDED(code)) _isBorder.push_back(isBorder);
  return code;
}

bool TipGraph::IsBorder(const Tip& a, const Tip& b) const {
  const int *const first = _nodes.Find(a), *const second = _nodes.Find(b);
  const int bar = first && second ? _graph.FindBar(*first, *second) : 0;
  // A bar the graph doesn't know counts as a border.
  return bar == 0 || _isBorder[bar - 1];
}

QORPolyOverlayGraph::NodePosition TipGraph::GetPositions() const {
  return [this](const int& node) { return GetTipHandlePosition(_overlay, _nodes.GetKey(node - 1)); };
}

HRESULT TipGraph::BuildChains() {
  // The seeds point into _chains, so they go before it is cleared.
  _seeds.clear();
  _chains.Clear();
  QORPolyOverlayGraph::BarToChain chainOfBar;
  const HRESULT code = QORPolyOverlayGraph::BuildBarChains(_graph, _chains, chainOfBar, GetPositions());
  for (unsigned i = 0; i < chainOfBar.Size(); ++i)
    if (_isBorder[chainOfBar.GetKey(i) - 1]) _seeds.insert(chainOfBar.GetValue(i));
  return code;
}

HRESULT TipGraph::AddShortestPathAsBorder() {
  HRESULT code = LinkPairsOfBars(_graph, [this](int bar) { return _isBorder[bar - 1]; });
  if (SUCCEEDED(code)) code = BuildChains();
  for (const BarChain* chain : _seeds) {
    // A closed chain needs no path. For a chain of length 10 the limit is 8, and finding no path
    // isn't an error.
    if (FAILED(code) || chain->endNode[0] == chain->endNode[1]) continue;
    std::vector<Tip> path;
    if (FAILED(GetShortestPathPermanent(_overlay, _nodes.GetKey(chain->endNode[0] - 1),
                                        _nodes.GetKey(chain->endNode[1] - 1), path,
                                        LongestShortcut * chain->length)))
      continue;
    // Path bars aren't marked as border, so by themselves they don't make a chain a seed.
    for (std::size_t i = 1; i < path.size() && SUCCEEDED(code); ++i)
      code = AddBar(path[i - 1], path[i], false);
  }
  return code;
}

HRESULT TipGraph::AdvancedBarLinker() {
  const HRESULT code = LinkPairsOfBars(_graph, [](int) { return true; });
  return FAILED(code) ? code : QORPolyOverlayGraph::LinkAmbiguitiesSolver().Run(_graph, GetPositions());
}

void TipGraph::BuildChainGraph() {
  _arcs.assign(_chains.GetQueue().begin(), _chains.GetQueue().end());
  _arcsAtNode.clear();
  for (std::size_t i = 0; i < _arcs.size(); ++i)
    for (const int node : _arcs[i]->endNode) _arcsAtNode[node].insert(static_cast<int>(i) + 1);
}

int TipGraph::GetMateNode(int arc, int node) const {
  const BarChain& chain = *_arcs[arc - 1];
  // The comparison serves as index: for ends 4 and 9, node 4 gives index 1 and so 9, and node 9
  // gives index 0 and so 4.
  return chain.endNode[chain.endNode[0] == node];
}

HRESULT TipGraph::GetCycles(std::vector<std::vector<Tip>>& cycles) {
  if (const HRESULT code = BuildChains(); FAILED(code)) return code;
  BuildChainGraph();
  while (!_seeds.empty()) {
    BarChain* const seed = _seeds.extract(_seeds.begin()).value();
    // The search relies on _arcs having the order of BarChainComparator, which BuildChainGraph
    // takes over from _chains.
    const auto position =
        std::lower_bound(_arcs.begin(), _arcs.end(), seed, QORPolyOverlayGraph::BarChainComparator());
    const int seedArc = static_cast<int>(position - _arcs.begin()) + 1;
    const int start = seed->endNode[0], end = seed->endNode[1];

    const auto neighbours = [&](int node, std::set<int>& arcs) {
      arcs = _arcsAtNode.at(node);
      arcs.erase(seedArc);
      return S_OK;
    };
    DijkstraResult ways;
    DijkstraSearch(
        start, end, neighbours, [this](int arc, int node) { return GetMateNode(arc, node); },
        [this](int arc) { return _arcs[arc - 1]->length; }, ways);
    // From the end the ways lead back to the start, and from there the seed leads to the end again.
    ways[start].arc = seedArc;
    if (ways.count(end)) BuildCycle(end, ways, cycles.emplace_back());
  }
  return S_OK;
}

void TipGraph::BuildCycle(int start, const DijkstraResult& ways, std::vector<Tip>& tips) {
  int node = start;
  // The node equals the start at first, so the test comes last. A closed seed chain gives a cycle
  // of that one arc.
  do {
    const int arc = ways.at(node).arc;
    AppendChainTips(node, arc, tips);
    node = GetMateNode(arc, node);
  } while (node != start);
}

/// Appends the tips of a chain from one of its ends, without that end.
void TipGraph::AppendChainTips(int node, int arc, std::vector<Tip>& tips) {
  BarChain* const chain = _arcs[arc - 1];
  // A chain used in a cycle is no longer a seed, so it doesn't start another one.
  _seeds.erase(chain);
  const int from = chain->endNode[0] == node ? 0 : 1;
  for (int bar = chain->endBar[from]; bar; bar = GetLinkedBar(_graph, node, bar)) {
    node = _graph.GetMate(bar, node);
    tips.push_back(_nodes.GetKey(node - 1));
    if (node == chain->endNode[1 - from]) break;
  }
}

double GetCyclePerimeter(const QORPolyBodyOverlay& overlay, std::span<const Tip> tips) {
  double length = 0;
  // The index wraps round: with 3 tips the pairs are 0-1, 1-2 and 2-0.
  for (std::size_t i = 0; i < tips.size(); ++i)
    length +=
        (GetTipHandlePosition(overlay, tips[(i + 1) % tips.size()]) - GetTipHandlePosition(overlay, tips[i]))
            .Norm();
  return length;
}

}  // namespace PolyOverlay
