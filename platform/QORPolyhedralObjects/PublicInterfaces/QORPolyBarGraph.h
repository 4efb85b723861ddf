#pragma once

#include <vector>

#include "QORExport.h"
#include "QORResult.h"

/// A graph of nodes and bars, both numbered from 1; 0 means none. The bars at a node lie in fans, clockwise
/// seen from outside; a fan is open or closed, and a node may have several.
///
/// The pair (node, bar) names one side of the bar: the one on its left when it is seen from the node. The
/// loop around the facet there goes on with the far node and the next bar in its fan.
class QOR_EXPORT QORPolyBarGraph {
 public:
  HRESULT AddNode(int& node);
  /// Between two different nodes; in each of them the bar is a fan of its own until it is linked.
  HRESULT AddBar(int node1, int node2, int& bar);
  /// Makes `after` the next bar of `bar` in their fan at the node. E_FAIL when either has another neighbour
  /// there.
  HRESULT LinkBars(int bar, int node, int after);

  int GetNbNodes() const { return static_cast<int>(_nodes.size()); }
  int GetNbBars() const { return static_cast<int>(_bars.size()); }
  bool IsNodeValid(int node) const { return node >= 1 && node <= GetNbNodes(); }
  bool IsBarValid(int bar) const { return bar >= 1 && bar <= GetNbBars(); }
  /// In the order in which they were given.
  HRESULT GetBar(int bar, int& node1, int& node2) const;
  /// The other end; 0 when the node is not on the bar.
  int GetMate(int bar, int node) const;
  /// Neighbours around the node; 0 past the ends of an open fan.
  int NextBarInFan(int node, int bar) const;
  int PreviousBarInFan(int node, int bar) const;

  /// First bar of the node's first fan, then of the fan after the one that starts with `fan`; 0 at the end.
  int GetFirstFan(int node) const { return IsNodeValid(node) ? _nodes[node - 1] : 0; }
  int GetNextFan(int node, int fan) const;

 private:
  struct End {
    int node = 0;
    /// Below 0: an end of an open fan, and the number is the bar at its other end.
    int next = 0, previous = 0;
    int nextFan = 0, previousFan = 0;  ///< of the first bar of a fan
  };
  struct Bar {
    End ends[2];
  };
  End* Find(int bar, int node);
  const End* Find(int bar, int node) const { return const_cast<QORPolyBarGraph*>(this)->Find(bar, node); }

  std::vector<int> _nodes;  ///< first bar of the first fan
  std::vector<Bar> _bars;
};

/// The bars at a node, fan after fan, each in its order. Between a bar and `NextInFan` lies a facet or a gap.
class QORPolyBarGraphNodeBarIterator {
 public:
  QORPolyBarGraphNodeBarIterator(const QORPolyBarGraph& graph, int node)
      : _graph(graph), _node(node), _fan(graph.GetFirstFan(node)), _bar(_fan) {}
  bool End() const { return _bar == 0; }
  QORPolyBarGraphNodeBarIterator& operator++() {
    _bar = NextInFan();
    if (_bar == 0 || _bar == _fan) _bar = _fan = _graph.GetNextFan(_node, _fan);
    return *this;
  }
  int GetBar() const { return _bar; }
  int GetMate() const { return _graph.GetMate(_bar, _node); }
  int NextInFan() const { return _graph.NextBarInFan(_node, _bar); }

 private:
  const QORPolyBarGraph& _graph;
  int _node, _fan, _bar;
};
