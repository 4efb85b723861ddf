/*
 * Joins bars into chains through the links they have at their nodes, and settles nodes where the
 * choice of partner is not yet clear. LinkPairsOfBars handles the nodes with exactly two bars that
 * count. BuildBarChains then turns the links into chains with two ends and a length, and Solve
 * works through the queue of chains until no node can be decided by counting its free bars. Run
 * hands what is left in the queue to ResolveRemaining.
 */
#include "QORPolyOverlayGraphBarChains.h"

#include <algorithm>

using PolyOverlay::GetLinkedBar;

namespace {

/// Counts the bars at the node that the test accepts, but no further than three, and gives the first two.
template <class Test>
int CountBars(const QORPolyBarGraph& graph, int node, const Test& test, int (&firstTwo)[2]) {
  int count = 0;
  for (const int bar : QORPolyBarGraphNodeBarIterator(graph, node)) {
    if (!test(bar)) continue;
    // A third match ends the count before anything is written, since the array has room for two.
    if (count == 2) return 3;
    firstTwo[count++] = bar;
  }
  return count;
}

}  // namespace

HRESULT PolyOverlay::LinkPairsOfBars(QORPolyBarGraph& graph, const std::function<bool(int bar)>& counts) {
  for (const int node : QORPolyBarGraphNodeIterator(graph)) {
    int bars[2];
    // The count is tested first because both entries of the array are set only when it is at least
    // 2.
    if (CountBars(graph, node, counts, bars) != 2 || GetLinkedBar(graph, node, bars[0]) == bars[1]) continue;
    if (const HRESULT code = graph.LinkBars(bars[0], node, bars[1]); FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT QORPolyOverlayGraph::BuildBarChains(const QORPolyBarGraph& graph, BarChainSet& chains,
                                            BarToChain& chainOfBar, const NodePosition& position) {
  HRESULT result = S_OK;
  chainOfBar.RemoveAll();
  for (const int first : QORPolyBarGraphBarIterator(graph)) {
    if (chainOfBar.Contains(first)) continue;
    BarChain* const chain = chains.NewChain();
    const auto take = [&](int bar) {
      chainOfBar.Update(bar, chain);
      chain->length += (position(graph.Node1(bar)) - position(graph.Node0(bar))).Norm();
    };
    take(first);
    // Walks from the first bar to either end. In a loop of bars 1 (A-B), 2 (B-C) and 3 (C-A), the
    // walk from A takes 3 and 2 and stops at B, where bar 1 is already in the chain; the second
    // walk stops at B at once. A closed chain thus has the same node at both ends.
    for (const int end : {0, 1}) {
      int node = end == 0 ? graph.Node0(first) : graph.Node1(first);
      int bar = first;
      while (const int next = GetLinkedBar(graph, node, bar)) {
        if (BarChain* const* owner = chainOfBar.Find(next)) {
          if (*owner == chain) break;
          // The failure is kept for the end, so the remaining chains are still built.
          result = E_FAIL;
        }
        take(next);
        node = graph.GetMate(next, node);
        bar = next;
      }
      chain->endNode[end] = node;
      chain->endBar[end] = bar;
    }
    chains.Enqueue(chain);
  }
  return result;
}

HRESULT QORPolyOverlayGraph::LinkAmbiguitiesSolver::Run(QORPolyBarGraph& graph,
                                                        const NodePosition& position) {
  const HRESULT code = Solve(graph, position);
  return FAILED(code) || _chains.GetQueue().empty() ? code : ResolveRemaining(graph, _chains);
}

HRESULT QORPolyOverlayGraph::LinkAmbiguitiesSolver::Solve(QORPolyBarGraph& graph,
                                                          const NodePosition& position) {
  BarToChain chainOfBar;
  if (const HRESULT code = BuildBarChains(graph, _chains, chainOfBar, position); FAILED(code)) return code;

  const BarChainSet::Queue& queue = _chains.GetQueue();
  for (auto entry = queue.begin(); entry != queue.end();) {
    // The iterator moves on before the chain is handled, because the chain may leave the queue
    // below.
    BarChain* const chain = *entry++;
    // These are copies, since solving the start node can merge the chain and change its ends.
    const int start = chain->endNode[0], end = chain->endNode[1];
    if (start == end) {
      // Closing the loop takes two free bars from the node. If it had four, the other two are now
      // a clear pair for SolveNode.
      graph.LinkBars(chain->endBar[0], start, chain->endBar[1]);
      _chains.Dequeue(chain);
    }
    const HRESULT atStart = SolveNode(graph, start, chainOfBar);
    const HRESULT atEnd = FAILED(atStart) || start == end ? atStart : SolveNode(graph, end, chainOfBar);
    if (FAILED(atEnd)) return atEnd;
    // S_OK means that the queue may have changed, so the scan starts again; S_FALSE means that the
    // node could not be decided.
    if (atStart == S_OK || atEnd == S_OK) entry = queue.begin();
  }
  return S_OK;
}

HRESULT QORPolyOverlayGraph::LinkAmbiguitiesSolver::SolveNode(QORPolyBarGraph& graph, int node,
                                                              BarToChain& chainOfBar) {
  int free[2];
  const auto isFree = [&](int bar) { return GetLinkedBar(graph, node, bar) == 0; };
  const int nbFree = CountBars(graph, node, isFree, free);
  BarChain *kept = nullptr, *other = nullptr;
  if (nbFree == 1 && chainOfBar.Locate(free[0], kept)) {
    // The only free bar at a node has no partner there, so its chain can't be closed and leaves
    // the queue.
    _chains.Dequeue(kept);
    return S_OK;
  }
  if (nbFree != 2) return S_FALSE;

  graph.LinkBars(free[0], node, free[1]);
  if (!chainOfBar.Locate(free[0], kept) || !chainOfBar.Locate(free[1], other)) return E_FAIL;
  // Both chains leave the queue before the merge changes the ends and length of the kept one. If
  // they are the same chain, the new link has closed it and it stays out.
  _chains.Dequeue(kept);
  _chains.Dequeue(other);
  if (kept == other) return S_OK;
  if (FAILED(MergeChains(*kept, node, *other))) return E_FAIL;
  // Only the end bars need the new owner, because a bar that is free at a node is always the end
  // of a chain.
  for (const int bar : kept->endBar) chainOfBar.Update(bar, kept);
  _chains.Enqueue(kept);
  return S_OK;
}

HRESULT QORPolyOverlayGraph::LinkAmbiguitiesSolver::MergeChains(BarChain& kept, int node,
                                                                const BarChain& other) {
  const auto endOn = [node](const BarChain& chain) {
    return std::find(chain.endNode, chain.endNode + 2, node) - chain.endNode;
  };
  const auto end = endOn(kept), otherEnd = endOn(other);
  if (end == 2 || otherEnd == 2) return E_FAIL;
  // The far end of the other chain replaces the shared one. With kept ending at nodes 5 and 7,
  // other at 7 and 9, and node 7, kept then ends at 5 and 9.
  kept.endNode[end] = other.endNode[1 - otherEnd];
  kept.endBar[end] = other.endBar[1 - otherEnd];
  kept.length += other.length;
  return S_OK;
}
