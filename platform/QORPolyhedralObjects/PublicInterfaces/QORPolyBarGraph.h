#pragma once

#include <iterator>
#include <span>
#include <vector>

#include "QORExport.h"
#include "QORPolyObserverList.h"
#include "QORRawColl.h"
#include "QORResult.h"

class QORPolyBarGraphObserver;

/// A graph of nodes and bars, both numbered from 1; 0 means none. The bars at a node lie in fans, clockwise
/// seen from outside; a fan is open or closed, and a node may have several.
///
/// The pair (node, bar) names one side of the bar: the one on its left when it is seen from the node. The
/// loop around the facet there goes on with the far node and the next bar in its fan.
///
/// Numbers count up and are never given again.
class QOR_EXPORT QORPolyBarGraph {
 public:
  virtual ~QORPolyBarGraph() = default;

  // ---- edits ----

  HRESULT AddNode(int& node);
  /// Between two different nodes; in each of them the bar is a fan of its own, the last one, until it is
  /// linked.
  HRESULT AddBar(int node1, int node2, int& bar);
  /// Makes `after` the next bar of `bar` in their fan at the node. E_FAIL when either has another neighbour
  /// there.
  HRESULT LinkBars(int bar, int node, int after);
  /// Cuts the fan at the node between `bar` and the next one. S_FALSE when there is no next one.
  HRESULT UnlinkBar(int bar, int node);

  /// Together with its bars.
  HRESULT RemoveNode(int node);
  /// Its neighbours in a fan become each other's; one that is left alone has no neighbour.
  HRESULT RemoveBar(int bar);

  /// Gives the bars of `removed` to `kept`, and removes that node and the bars between the two. In the place
  /// of such a bar the fan of `kept` gets the fan of `removed`, from the bar after it to the bar before it.
  /// Several bars may then join the same two nodes.
  HRESULT MergeNodes(int kept, int removed);
  /// Makes one of two bars that join `node1` and `node2`. `kept` keeps its side (node1, kept) and takes over
  /// the side (node2, removed); the two other sides, as a rule a facet between the two bars, go.
  HRESULT MergeBars(int node1, int kept, int node2, int removed);
  /// Puts a node into a bar. The bar then ends there, and the new bar goes on to its former second node.
  HRESULT SplitBar(int bar, int& node, int& newBar);

  /// Observers are not counted and are told in the order of their registration.
  HRESULT RegisterObserver(QORPolyBarGraphObserver* observer) { return _observers.Add(observer); }
  HRESULT UnregisterObserver(QORPolyBarGraphObserver* observer) { return _observers.Remove(observer); }

  // ---- reading ----

  int GetNbNodes() const { return _nbNodes; }  ///< those that were not removed
  int GetNbBars() const { return _nbBars; }    ///< those that were not removed
  int GetMaxNodeIndex() const { return _lastNode; }
  int GetMaxBarIndex() const { return _lastBar; }
  bool IsNodeValid(int node) const {
    return node >= 1 && node <= GetMaxNodeIndex() && _nodes[node - 1].nbBars != Removed;
  }
  bool IsBarValid(int bar) const {
    return bar >= 1 && bar <= GetMaxBarIndex() && _bars[bar - 1].ends[0].node;
  }

  /// How many bars meet at the node.
  int GetNbBars(int node) const { return IsNodeValid(node) ? _nodes[node - 1].nbBars : 0; }
  /// In the order in which they were given.
  HRESULT GetBar(int bar, int& node1, int& node2) const;
  int Node0(int bar) const { return IsBarValid(bar) ? _bars[bar - 1].ends[0].node : 0; }
  int Node1(int bar) const { return IsBarValid(bar) ? _bars[bar - 1].ends[1].node : 0; }
  /// The other end; 0 when the node is not on the bar.
  int GetMate(int bar, int node) const {
    if (!IsBarValid(bar)) return 0;
    const int first = _bars[bar - 1].ends[0].node, second = _bars[bar - 1].ends[1].node;
    return first == node ? second : second == node ? first : 0;
  }
  /// The lowest bar between two nodes, or 0.
  int FindBar(int node1, int node2) const;
  /// All bars between two nodes, in ascending number; the list is emptied first.
  void FindBars(int node1, int node2, QORRawCollint& bars) const;

  /// Neighbours around the node; 0 past the ends of an open fan.
  int NextBarInFan(int node, int bar) const {
    const End* const end = Find(bar, node);
    return end && end->next > 0 ? end->next : 0;
  }
  int PreviousBarInFan(int node, int bar) const {
    const End* const end = Find(bar, node);
    return end && end->previous > 0 ? end->previous : 0;
  }
  /// First bar of the node's first fan, then of the fan after the one that starts with `fan`; 0 at the end.
  int GetFirstFan(int node) const { return IsNodeValid(node) ? _nodes[node - 1].firstFan : 0; }
  int GetNextFan(int node, int fan) const {
    const End* const end = Find(fan, node);
    return end ? end->nextFan : 0;
  }

  /// Room for that many elements in all; only a hint.
  virtual void Reserve(int nbNodes, int nbBars);

 protected:
  // For graphs that keep data beside their elements. No observer can cancel the edit any more.

  /// There is one more node or bar.
  virtual void GrowData() {}
  /// The links are still those from before the merge.
  virtual void MergeNodeData(int /*kept*/, int /*removed*/) {}
  virtual void MergeBarData(int /*node1*/, int /*kept*/, int /*node2*/, int /*removed*/) {}
  /// The links are already those after the split.
  virtual void SplitBarData(int /*bar*/, int /*node*/, int /*newBar*/) {}

  HRESULT TellMovedNode(int node) { return _observers.IsEmpty() ? S_OK : TellObserversOfMove(node); }

  // Edits that tell no observer.

  /// Cuts the fan at the node between `bar` and the next one.
  void CutFan(int bar, int node);
  /// Reverses the fans in which these bars lie, at both their ends. No other bar may lie in these fans.
  void ReverseFans(std::span<const int> bars);
  /// Gives the fan that starts with that bar to another node.
  void MoveFan(int node, int fan, int heir);

 private:
  static constexpr int Removed = -1;

  struct Node {
    int firstFan = 0, lastFan = 0;  ///< by their first bars
    int nbBars = 0;                 ///< `Removed` when the node is gone
  };
  struct End {
    int node = 0;  ///< 0 when the bar is gone
    /// Below 0: an end of an open fan, and the number is the bar at its other end.
    int next = 0, previous = 0;
    int nextFan = 0, previousFan = 0;  ///< of the first bar of a fan
  };
  struct Bar {
    End ends[2];
  };
  /// A bar at some node and the next one in its fan there, or 0.
  struct Link {
    int bar, next;
  };

  HRESULT TellObserversOfMove(int node);

  // Steps of edits: they tell nobody.
  void AppendFan(int bar, int node);
  void ReplaceFan(int fan, int node, int heir);
  void Join(int bar, int node, int after);
  void Detach(int bar, int node);
  void Erase(int bar);
  std::vector<Link> GetLinks(int node) const;
  void SetLinks(int node, const std::vector<Link>& links);
  void MergeBarsAt(int node, int first, int second, int kept);
  void MergeFans(int kept, int removed, std::span<const int> between);
  bool SpliceClosedFans(int kept, int removed, int bar);

  End* Find(int bar, int node) {
    if (!IsBarValid(bar)) return nullptr;
    End* const ends = _bars[bar - 1].ends;
    return ends[0].node == node ? ends : ends[1].node == node ? ends + 1 : nullptr;
  }
  const End* Find(int bar, int node) const { return const_cast<QORPolyBarGraph*>(this)->Find(bar, node); }

  std::vector<Node> _nodes;
  std::vector<Bar> _bars;
  int _nbNodes = 0, _nbBars = 0;
  /// The sizes of the lists, which every look-up compares with. A list would have to divide to tell its own.
  int _lastNode = 0, _lastBar = 0;
  QORPolyObserverList<QORPolyBarGraphObserver> _observers;
};

/// The bars at a node, fan after fan, each in its order. Between a bar and `NextInFan` lies a facet or a gap.
/// The node may not be edited meanwhile. Use it as a local object or as a range of bars.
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

  int operator*() const { return _bar; }
  QORPolyBarGraphNodeBarIterator begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return End(); }

 private:
  const QORPolyBarGraph& _graph;
  int _node, _fan, _bar;
};

/// The sides of the loop that starts with (node, bar): three for a triangle. The walk ends when it is back at
/// its start, or at the end of an open fan.
class QORPolyBarGraphNodeBarLoopIterator {
 public:
  QORPolyBarGraphNodeBarLoopIterator(const QORPolyBarGraph& graph, int node, int bar)
      : _graph(graph),
        _firstNode(node),
        _firstBar(bar),
        _node(node),
        _bar(graph.GetMate(bar, node) ? bar : 0) {}

  bool End() const { return _bar == 0; }
  QORPolyBarGraphNodeBarLoopIterator& operator++() {
    _node = _graph.GetMate(_bar, _node);
    _bar = _graph.NextBarInFan(_node, _bar);
    _isClosed = _node == _firstNode && _bar == _firstBar;
    if (_isClosed) _bar = 0;
    return *this;
  }
  int GetNode() const { return _node; }
  int GetBar() const { return _bar; }
  /// After the walk: whether it came back to its start.
  bool IsClosed() const { return _isClosed; }

 private:
  const QORPolyBarGraph& _graph;
  int _firstNode, _firstBar, _node, _bar;
  bool _isClosed = false;
};

/// Walk over the nodes or bars of a graph in ascending number. What is removed on the way is skipped, what is
/// added is not met. Use it as a local object or as a range.
template <int (QORPolyBarGraph::*Highest)() const, bool (QORPolyBarGraph::*IsValid)(int) const>
class QORPolyBarGraphElementIterator {
 public:
  explicit QORPolyBarGraphElementIterator(const QORPolyBarGraph& graph)
      : _graph(graph), _last((graph.*Highest)()) {
    ++*this;
  }

  bool End() const { return _current > _last; }
  int Get() const { return _current; }
  QORPolyBarGraphElementIterator& operator++() {
    do ++_current;
    while (!End() && !(_graph.*IsValid)(_current));
    return *this;
  }

  int operator*() const { return _current; }
  QORPolyBarGraphElementIterator begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return End(); }

 private:
  const QORPolyBarGraph& _graph;
  int _last, _current = 0;
};

using QORPolyBarGraphNodeIterator =
    QORPolyBarGraphElementIterator<&QORPolyBarGraph::GetMaxNodeIndex, &QORPolyBarGraph::IsNodeValid>;
using QORPolyBarGraphBarIterator =
    QORPolyBarGraphElementIterator<&QORPolyBarGraph::GetMaxBarIndex, &QORPolyBarGraph::IsBarValid>;
