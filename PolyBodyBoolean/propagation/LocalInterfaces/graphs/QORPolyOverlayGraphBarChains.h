#pragma once

#include <deque>
#include <set>

#include "QORPolyOverlayGraph.h"

/// A longest run of bars that are linked at their nodes. Both end nodes of a ring are the same.
struct QORPolyOverlayGraph::BarChain {
  int endNode[2] = {0, 0};
  int endBar[2] = {0, 0};  ///< the last bar at each end node
  double length = 0;
};

/// Orders chains by their first end bar.
struct QORPolyOverlayGraph::BarChainComparator {
  bool operator()(const BarChain* a, const BarChain* b) const { return a->endBar[0] < b->endBar[0]; }
};

/// Owns chains, and keeps those that are still to be dealt with in a queue. A chain stays readable until
/// `Clear`.
class QORPolyOverlayGraph::BarChainSet {
 public:
  using Queue = std::set<BarChain*, BarChainComparator>;

  /// The chain is not queued yet.
  BarChain* NewChain() { return &_chains.emplace_back(); }
  void Enqueue(BarChain* chain) { _queue.insert(chain); }
  /// Does nothing when the chain is not in the queue. A queued chain must keep its first end bar.
  void Dequeue(BarChain* chain) {
    const auto found = _queue.find(chain);
    if (found != _queue.end() && *found == chain) _queue.erase(found);
  }
  const Queue& GetQueue() const { return _queue; }
  void Clear() {
    _queue.clear();
    _chains.clear();
  }

 private:
  std::deque<BarChain> _chains;
  Queue _queue;
};

/// Makes the links that are forced at nodes of more than two bars: where just two bars are still free they
/// are linked and their chains become one. Closed chains and chains with a dead end leave the queue.
class QORPolyOverlayGraph::LinkAmbiguitiesSolver {
 public:
  virtual ~LinkAmbiguitiesSolver() = default;

  /// `Solve`, and then `ResolveRemaining` if chains are left.
  HRESULT Run(QORPolyBarGraph& graph, const NodePosition& position);
  HRESULT Solve(QORPolyBarGraph& graph, const NodePosition& position);

  /// Extends `kept`, at its end on the node, by the other chain. E_FAIL unless both end there.
  static HRESULT MergeChains(BarChain& kept, int node, const BarChain& other);

 protected:
  /// Is given the chains that end where three or more free bars meet. By default they stay as they are.
  virtual HRESULT ResolveRemaining(QORPolyBarGraph&, BarChainSet&) { return S_OK; }

 private:
  /// S_OK when a chain has changed or left the queue, S_FALSE when nothing is to be done at this node.
  HRESULT SolveNode(QORPolyBarGraph& graph, int node, BarToChain& chainOfBar);

  BarChainSet _chains;
};

namespace PolyOverlay {

/// Returns the bar that is linked to `bar` at the node, or 0.
inline int GetLinkedBar(const QORPolyBarGraph& graph, int node, int bar) {
  const int next = graph.NextBarInFan(node, bar);
  return next ? next : graph.PreviousBarInFan(node, bar);
}

/// Links the bars at each node where `counts` accepts exactly two of them. Returns the first failure.
HRESULT LinkPairsOfBars(QORPolyBarGraph& graph, const std::function<bool(int bar)>& counts);

}  // namespace PolyOverlay
