#pragma once

#include <map>
#include <set>

#include "CheckedEditorTypes.h"

namespace Poly::CheckedEditor {

/// Cuts a group of directed open bars, in which holes touch each other at points, into closed loops. It reads
/// no geometry, so it only finds the loops that hang on the rest by one point, from the outside in.
///
/// A point is **simple** when one bar leaves it and one arrives. A **chain** is a run of bars through simple
/// points. A chain that ends where it starts is a loop; taking it away may make its point simple, and then
/// the two chains that end there are joined.
class HoleLoopBuilder {
 public:
  /// Loops are appended to `loops`; the bars of each are in no particular order.
  HoleLoopBuilder(const std::vector<Bar>& group, std::vector<std::vector<Bar>>& loops)
      : _group(group), _loops(loops), _firstLoop(loops.size()) {}

  /// E_FAIL when not as many bars leave a point as arrive, or when a pass finds no loop to start from, as for
  /// a group that is one simple cycle. The loops found until then stay.
  HRESULT SplitIntoLoops();
  /// Returns the bars that no loop has taken, in connected groups.
  std::vector<std::vector<Bar>> GetLoops() const;

 private:
  struct UndirectedOrder {
    bool operator()(const Bar& a, const Bar& b) const { return Normalized(a) < Normalized(b); }
  };
  struct Junction {
    std::set<Bar, UndirectedOrder> outgoing, incoming;
  };
  struct Chain {
    bool IsClosed() const { return firstBar.first == lastBar.second; }
    bool IsOpen() const { return !bars.empty() && !IsClosed(); }
    std::vector<Bar> bars;  ///< empty once it is joined to another
    Bar firstBar, lastBar;
  };

  HRESULT BuildBarGraph(const std::vector<Bar>& bars);
  /// Takes the simple points along the chain out of the graph.
  Chain TraceChain(Point start);
  HRESULT TraceChains();
  void Register(std::size_t chain);
  HRESULT CloseChain(const Chain& chain);
  HRESULT JoinChainsAt(Point point);
  /// Hands out the closed chains and returns the bars of the others.
  std::vector<Bar> CollectClosedChains();

  const std::vector<Bar>& _group;
  std::vector<std::vector<Bar>>& _loops;
  std::size_t _firstLoop;

  // The present pass.
  std::map<Point, Junction> _points;
  std::vector<Chain> _chains;
  std::map<Point, std::vector<std::size_t>> _pointChains;  ///< the chains that end at a point
  std::vector<Point> _queue;                               ///< points that have become simple
};

}  // namespace Poly::CheckedEditor
