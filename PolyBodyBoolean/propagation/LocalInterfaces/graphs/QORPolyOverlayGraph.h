#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORPolyBarGraph.h"

/// A bar graph whose nodes are points of an overlay and whose bars are its segments. Once the bars are linked
/// at their nodes, chains and cycles of segments can be followed. The points and segments must outlive it.
class QORPolyOverlayGraph : public QORPolyBarGraph {
 public:
  // Chains of linked bars, in any bar graph: see QORPolyOverlayGraphBarChains.h.
  struct BarChain;
  struct BarChainComparator;
  class BarChainSet;
  class LinkAmbiguitiesSolver;
  using BarToChain = Poly::Map<int, BarChain*>;
  using NodePosition = std::function<QORMathPoint(const int& node)>;

  /// Adds one chain to the set for every run of linked bars, and fills the map anew. E_FAIL when a bar lies
  /// in two chains; the others are still built.
  static HRESULT BuildBarChains(const QORPolyBarGraph& graph, BarChainSet& chains, BarToChain& chainOfBar,
                                const NodePosition& position);

  explicit QORPolyOverlayGraph(QORPolyBodyOverlay& overlay);
  ~QORPolyOverlayGraph() override;
  QORPolyOverlayGraph(const QORPolyOverlayGraph&) = delete;
  QORPolyOverlayGraph& operator=(const QORPolyOverlayGraph&) = delete;

  QORPolyBodyOverlay& GetOverlay() const { return _overlay; }

  /// The point must not have a node yet.
  HRESULT AddPointNode(QORPolyOverlayPoint* point, int& node);  // spare
  /// E_FAIL unless both ends of the segment have a node.
  HRESULT AddSegmentBar(QORPolyOverlaySegment* segment, int& bar);  // spare

  /// Null for a node or bar that was made without one.
  QORPolyOverlayPoint* GetPoint(int node) const;
  QORPolyOverlaySegment* GetSegment(int bar) const;
  /// 0 when the point is not in the graph.
  int GetNode(const QORPolyOverlayPoint* point) const;

  /// Appends each closed run of linked bars as a list of segments, which starts with that of its lowest bar.
  /// The segments of open runs go into `open`, when that is given.
  HRESULT GetClosedSegmentCycles(std::vector<std::vector<QORPolyOverlaySegment*>>& cycles,
                                 Poly::Set<QORPolyOverlaySegment*>* open = nullptr) const;  // spare

 private:
  class Observer;

  QORPolyBodyOverlay& _overlay;
  std::vector<QORPolyOverlayPoint*> _points;      ///< of node n at n - 1
  std::vector<QORPolyOverlaySegment*> _segments;  ///< of bar b at b - 1
  Poly::Map<const QORPolyOverlayPoint*, int> _nodes;
  std::unique_ptr<Observer> _observer;
};

namespace PolyOverlay {

/// Links the bars at every node that has exactly two, and leaves the other nodes to the solver; null stands
/// for the default one.
HRESULT LinkBarsAtNodes(QORPolyOverlayGraph& graph,
                        QORPolyOverlayGraph::LinkAmbiguitiesSolver* solver = nullptr);  // spare

}  // namespace PolyOverlay
