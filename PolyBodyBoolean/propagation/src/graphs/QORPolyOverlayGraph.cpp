/*
 * Ties a graph of nodes and bars to the points and segments of an overlay, so that either can be
 * looked up by index and a node by its point. An observer registered with the graph sizes and
 * clears the tables as nodes and bars come and go, while AddPointNode and AddSegmentBar fill in
 * the entries. Once LinkBarsAtNodes has joined bars in pairs, GetClosedSegmentCycles follows these
 * links to collect loops of segments.
 */
#include "QORPolyOverlayGraph.h"

#include "PolyOverlayRecords.h"
#include "QORPolyBarGraphObserver.h"
#include "QORPolyOverlayGraphBarChains.h"

/// Keeps the tables of points and segments in step with the nodes and bars.
class QORPolyOverlayGraph::Observer final : public QORPolyBarGraphObserver {
 public:
  explicit Observer(QORPolyOverlayGraph& graph) : _graph(graph) {}

  HRESULT ReactToAddNode(QORPolyBarGraph&, int node) override {
    // Indices start at 1, so node n has entry n - 1. The new node must have the highest index so
    // far, because a smaller one would cut off the entries behind it.
    _graph._points.resize(node);
    return S_OK;
  }
  HRESULT PrepareToRemoveNode(QORPolyBarGraph&, int node) override {
    _graph._nodes.Remove(std::exchange(_graph._points[node - 1], nullptr));
    return S_OK;
  }
  HRESULT ReactToMergeNodes(QORPolyBarGraph& graph, int, int removed) override {
    return PrepareToRemoveNode(graph, removed);
  }
  HRESULT ReactToAddBar(QORPolyBarGraph&, int, int, int bar) override {
    _graph._segments.resize(bar);
    return S_OK;
  }
  HRESULT PrepareToRemoveBar(QORPolyBarGraph&, int bar) override {
    _graph._segments[bar - 1] = nullptr;
    return S_OK;
  }

 private:
  QORPolyOverlayGraph& _graph;
};

QORPolyOverlayGraph::QORPolyOverlayGraph(QORPolyBodyOverlay& overlay)
    : _overlay(overlay), _observer(std::make_unique<Observer>(*this)) {
  RegisterObserver(_observer.get());
}

QORPolyOverlayGraph::~QORPolyOverlayGraph() { UnregisterObserver(_observer.get()); }

HRESULT QORPolyOverlayGraph::AddPointNode(QORPolyOverlayPoint* point, int& node) {
  if (const HRESULT code = AddNode(node); FAILED(code)) return code;
  // The observer has made room for this entry during AddNode, so the write must come after it.
  _points[node - 1] = point;
  return _nodes.Update(point, node);
}

HRESULT QORPolyOverlayGraph::AddSegmentBar(QORPolyOverlaySegment* segment, int& bar) {
  bar = 0;
  if (FAILED(AddBar(GetNode(segment->begin), GetNode(segment->end), bar))) return E_FAIL;
  _segments[bar - 1] = segment;
  return S_OK;
}

QORPolyOverlayPoint* QORPolyOverlayGraph::GetPoint(int node) const {
  return IsNodeValid(node) ? _points[node - 1] : nullptr;
}

QORPolyOverlaySegment* QORPolyOverlayGraph::GetSegment(int bar) const {
  return IsBarValid(bar) ? _segments[bar - 1] : nullptr;
}

int QORPolyOverlayGraph::GetNode(const QORPolyOverlayPoint* point) const {
  const int* const node = _nodes.Find(point);
  return node ? *node : 0;
}

HRESULT QORPolyOverlayGraph::GetClosedSegmentCycles(std::vector<std::vector<QORPolyOverlaySegment*>>& cycles,
                                                    Poly::Set<QORPolyOverlaySegment*>* open) const {
  // Slot 0 stays unused, because bar indices start at 1.
  std::vector<bool> isVisited(GetMaxBarIndex() + 1);
  for (const int first : QORPolyBarGraphBarIterator(*this)) {
    if (isVisited[first] || !GetSegment(first)) continue;
    std::vector<QORPolyOverlaySegment*> run;
    int node = Node0(first), bar = first;
    do {
      isVisited[bar] = true;
      run.push_back(GetSegment(bar));
      node = GetMate(bar, node);
      bar = PolyOverlay::GetLinkedBar(*this, node, bar);
    } while (bar && !isVisited[bar]);

    // A run is closed only if it comes back to its first bar. If the walk starts at b in an open
    // chain a-b-c and heads for c, it gives b and c; a later start at a gives a run of its own,
    // which stops at the end of the chain or at the visited b and so counts as open too.
    if (bar == first)
      cycles.push_back(std::move(run));
    else if (open)
      for (QORPolyOverlaySegment* segment : run) open->Insert(segment);
  }
  return S_OK;
}

HRESULT PolyOverlay::LinkBarsAtNodes(QORPolyOverlayGraph& graph,
                                     QORPolyOverlayGraph::LinkAmbiguitiesSolver* solver) {
  const HRESULT code = LinkPairsOfBars(graph, [&](int bar) { return graph.GetSegment(bar) != nullptr; });
  if (FAILED(code)) return code;
  QORPolyOverlayGraph::LinkAmbiguitiesSolver byDefault;
  return (solver ? *solver : byDefault).Run(graph, [&](const int& node) {
    return graph.GetPoint(node)->GetPosition();
  });
}
