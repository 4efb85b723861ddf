// Decimation with quadric error metrics, after Garland and Heckbert. A node stands for all tips at one place
// and holds the planes of the triangles around it. A collapse costs the sum of the squared distances of the
// new place from the planes of both ends. The bars wait in a queue by their costs, and the cheapest is
// collapsed until the next would cost more than the tolerance. New places are not computed: of two nodes one
// stays where it is, so that the result has only vertices that were there before.
//
// Unlike in the textbook, a bar is only the seed of a *cluster* of nodes. That grows by the cheapest
// neighbours, as long as the surface keeps its topology (the link condition of Dey and others) and its
// normals, and collapses as a whole: vertices that lie closely along a cut often cannot go one by one without
// a fold, but all at once they can. If triangles would then cross, half of the cluster is tried, and so on. A
// collapse takes as long as the search for the triangles around those that move, and logarithmic time for the
// queue.

#include "QORPolyOverlayQMDecimator.h"

#include <algorithm>
#include <utility>

#include "PolyExceptionHR.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayCollapseShape.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayTransitivity.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMathGeoDistanceUtil.h"

using namespace PolyOverlay;
using Poly::ThrowIfFailed;
using QMDecimator = QORPolyOverlayQMDecimator;

namespace {

constexpr std::size_t MaxClusterSize = 17;

}  // namespace

/// The nodes that are to collapse together. It grows from the two ends of a bar by the cheapest neighbours,
/// as long as the surface keeps its topology and no triangle turns far.
class QMDecimator::Cluster {
 public:
  /// A node, and whether the cluster went to its place when it joined.
  struct Entry {
    int node;
    bool movesCluster;
  };

  Cluster(const QMDecimator& decimator, int first) : _decimator(decimator), _graph(decimator._graph) {
    Accept({first, true}, Survey(first));
  }

  void Grow(int second, double cost) {
    std::vector<Candidate> candidates = {{{cost, 0, 0, second}, false}};
    while (!candidates.empty() && _entries.size() < MaxClusterSize) {
      const auto best = std::min_element(candidates.begin(), candidates.end());
      if (!(std::get<0>(best->first) < _decimator._squareCostTolerance)) break;
      const Entry entry{std::get<3>(best->first), best->second};
      candidates.erase(best);
      const Star star = Survey(entry.node);
      if (!KeepsLink(star) || !KeepsNormals(entry, star)) continue;

      std::vector<int> waiting = Accept(entry, star);
      for (const Candidate& candidate : candidates) waiting.push_back(std::get<3>(candidate.first));
      candidates.clear();
      for (const int node : waiting)
        if (const std::optional<Candidate> candidate = ComputeCandidateCost(node))
          candidates.push_back(*candidate);
    }
  }

  /// Keeps the first half of the nodes. The cluster cannot grow afterwards.
  void Halve() { _entries.resize((_entries.size() + 1) / 2); }

  const std::vector<Entry>& GetEntries() const { return _entries; }
  bool Contains(int node) const {
    return std::any_of(_entries.begin(), _entries.end(),
                       [&](const Entry& entry) { return entry.node == node; });
  }
  /// The node at whose place all meet.
  int GetTarget() const {
    return std::find_if(_entries.rbegin(), _entries.rend(),
                        [](const Entry& entry) { return entry.movesCluster; })
        ->node;
  }

 private:
  using Candidate = std::pair<Rank, bool>;  ///< with the flag of its entry

  /// A triangle at a node: the nodes of its other two corners, or 0, and their positions.
  struct Wing {
    int nodes[2];
    QORMathPoint positions[2];

    bool Has(int node) const { return nodes[0] == node || nodes[1] == node; }
  };
  /// What lies around a node that is not in the cluster yet.
  struct Star {
    int node;
    std::vector<Wing> wings;  ///< of the triangles that do not touch the cluster
    KeySet<int> apexes;       ///< the third corners of those that do
  };

  Star Survey(int node) const {
    Star star{node, {}, {}};
    for (const OrientedTriangle& around : CoTipIterator(_decimator._nodes[node].tips[0])) {
      if (!IsInPlay(around.face, around.triangle)) continue;
      const int b = _decimator.GetNode(around.face, around.vertex[1]),
                c = _decimator.GetNode(around.face, around.vertex[2]);
      if (!Contains(b) && !Contains(c))
        star.wings.push_back({{b, c}, {around.GetPosition(1), around.GetPosition(2)}});
      else if (!Contains(b) || !Contains(c))
        star.apexes.Insert(Contains(b) ? c : b);
    }
    return star;
  }

  bool IsConstraint(int bar) const { return _decimator._bars[bar].isConstraint; }
  static std::size_t GetSideKey(const Wing& wing) {
    return PairHash(std::min(wing.nodes[0], wing.nodes[1]), std::max(wing.nodes[0], wing.nodes[1]));
  }

  /// The link condition: the node and the cluster have no neighbour in common but across a common triangle,
  /// and no side opposite to both. Nor may two constraints come to lie on each other.
  bool KeepsLink(const Star& star) const {
    for (const Wing& wing : star.wings) {
      if (wing.nodes[0] && wing.nodes[1] && _linkSides.Contains(GetSideKey(wing))) return false;
      for (const int neighbour : wing.nodes)
        if (_frontier.Contains(neighbour) && !star.apexes.Contains(neighbour)) return false;
    }
    return std::all_of(star.apexes.begin(), star.apexes.end(), [&](int apex) {
      const int* fromCluster = _frontier.Find(apex);
      const int fromNode = _graph.FindBar(star.node, apex);
      return fromCluster && *fromCluster && fromNode &&
             !(IsConstraint(*fromCluster) && IsConstraint(fromNode));
    });
  }

  bool KeepsNormals(const Entry& entry, const Star& star) const {
    const QORMathPoint& here = _decimator.GetPosition(GetTarget());
    const QORMathPoint& there = _decimator.GetPosition(entry.node);
    const std::vector<Wing>& moving = entry.movesCluster ? _wings : star.wings;
    return std::none_of(moving.begin(), moving.end(), [&](const Wing& wing) {
      return !wing.Has(entry.node) && TurnsTooFar(here, there, wing.positions[0], wing.positions[1]);
    });
  }

  /// Returns the nodes that are new on the frontier.
  std::vector<int> Accept(const Entry& entry, const Star& star) {
    _entries.push_back(entry);
    _quadric += _decimator._nodes[entry.node].quadric;
    _frontier.Remove(entry.node);
    std::erase_if(_wings, [&](const Wing& wing) { return wing.Has(entry.node); });

    std::vector<int> newcomers;
    for (const Wing& wing : star.wings) {
      _wings.push_back(wing);
      _linkSides.Insert(GetSideKey(wing));
      for (const int neighbour : wing.nodes)
        if (neighbour && _frontier.Insert(neighbour, 0) == S_OK) newcomers.push_back(neighbour);
    }
    for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, entry.node))
      if (int* known = _frontier.Find(_graph.GetMate(bar, entry.node));
          known && (!*known || IsConstraint(bar)))
        *known = bar;
    return newcomers;
  }

  /// Of equal costs, the move of the node onto the cluster wins.
  std::optional<Candidate> ComputeCandidateCost(int node) const {
    const int bar = *_frontier.Find(node), target = GetTarget();
    if (!bar) return std::nullopt;
    int nextOfCluster = 0;
    for (unsigned i = 0; i < _frontier.Size() && _decimator._nodes[target].isOnLine; ++i)
      if (const int other = _frontier.GetValue(i); other != bar && IsConstraint(other))
        nextOfCluster = _frontier.GetKey(i);

    std::optional<Candidate> best;
    for (const bool movesCluster : {false, true}) {
      const int moving = movesCluster ? target : node, staying = movesCluster ? node : target;
      if (!_decimator.MayMoveAlong(
              bar, moving, staying,
              movesCluster ? nextOfCluster : _decimator.FindNextConstraintNode(bar, node)))
        continue;
      const QORMathPoint& position = _decimator.GetPosition(staying);
      const double cost = _quadric.Evaluate(position) + _decimator._nodes[node].quadric.Evaluate(position);
      if (!best || cost < std::get<0>(best->first))
        best = {
            {cost, position.SquareDistanceTo(_decimator.GetPosition(moving)), _graph.GetNbBars(node), node},
            movesCluster};
    }
    return best;
  }

  const QMDecimator& _decimator;
  const QORPolyBarGraph& _graph;
  std::vector<Entry> _entries;
  FactoredQuadric _quadric;
  std::vector<Wing> _wings;        ///< the triangles that have just one corner in the cluster
  KeySet<std::size_t> _linkSides;  ///< their sides opposite to that corner
  /// For each neighbour a bar to the cluster, or 0; a constraint if there is one.
  Poly::Map<int, int> _frontier;
};

QMDecimator::QORPolyOverlayQMDecimator(QORPolyBodyOverlay& overlay, double costTolerance,
                                       double lineTolerance)
    : QORPolyOverlayBaseDecimator(overlay),
      _squareCostTolerance(costTolerance * costTolerance),
      _squareLineTolerance(lineTolerance * lineTolerance),
      _resolution(GetCollapseResolution(overlay)) {}

HRESULT QMDecimator::Run() {
  return Poly::CodeOf([&] { Decimate(); });
}

void QMDecimator::Decimate() {
  PrepareTree();
  RemovePatches();
  BuildBarGraph();
  for (const int bar : QORPolyBarGraphBarIterator(_graph)) ComputeBarCost(bar);

  ElementSetObserver touched(_overlay, true);
  while (!_queue.empty()) Collapse(std::get<3>(*_queue.begin()));

  const std::vector<QORPolyOverlayTip*> tips = GetLiveTips(touched);
  if (_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IteratifImplicitGeo))
    ThrowIfFailed(AddTransitivityContacts(_overlay, tips));
  ThrowIfFailed(AddImplicitSegmentsOnTips(_overlay, tips));
}

// ---- Costs

/// The far end of the other constraint of a node on a line; 0 when there is none.
int QMDecimator::FindNextConstraintNode(int bar, int node) const {
  if (!_nodes[node].isOnLine) return 0;
  for (const int other : QORPolyBarGraphNodeBarIterator(_graph, node))
    if (other != bar && _bars[other].isConstraint) return _graph.GetMate(other, node);
  return 0;
}

bool QMDecimator::MayMoveAlong(int bar, int moving, int staying, int nextOnLine) const {
  if (_nodes[moving].isFixed || !_nodes[moving].isOnLine) return !_nodes[moving].isFixed;
  return _bars[bar].isConstraint && nextOnLine &&
         QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(
             GetPosition(moving), {GetPosition(staying), GetPosition(nextOnLine)}) < _squareLineTolerance;
}

/// Puts the bar into the queue if it has a collapse that is cheap enough. Of equal costs the node with fewer
/// bars goes.
void QMDecimator::ComputeBarCost(int bar) {
  Dequeue(bar);
  const int ends[2] = {_graph.Node0(bar), _graph.Node1(bar)};
  std::optional<std::tuple<double, int, int>> best;
  for (const int i : {0, 1}) {
    const int moving = ends[i], staying = ends[1 - i];
    if (!MayMoveAlong(bar, moving, staying, FindNextConstraintNode(bar, moving))) continue;
    const QORMathPoint& position = GetPosition(staying);
    const std::tuple order(
        _nodes[moving].quadric.Evaluate(position) + _nodes[staying].quadric.Evaluate(position),
        _graph.GetNbBars(moving), staying);
    if (!best || order < *best) best = order;
  }
  if (!best || !(std::get<0>(*best) < _squareCostTolerance)) return;
  _bars[bar].survivor = std::get<2>(*best);
  _bars[bar].rank = {std::get<0>(*best), GetPosition(ends[0]).SquareDistanceTo(GetPosition(ends[1])),
                     _graph.GetNbBars(ends[0]) + _graph.GetNbBars(ends[1]), bar};
  _queue.insert(*_bars[bar].rank);
}

void QMDecimator::Dequeue(int bar) {
  if (_bars[bar].rank) _queue.erase(*_bars[bar].rank);
  _bars[bar].rank.reset();
}

// ---- One collapse

void QMDecimator::Collapse(int bar) {
  const int survivor = _bars[bar].survivor, other = _graph.GetMate(bar, survivor);
  const double cost = std::get<0>(*_bars[bar].rank);
  Dequeue(bar);
  // The line may have changed beyond the node since the cost was computed.
  if (!MayMoveAlong(bar, other, survivor, FindNextConstraintNode(bar, other))) return;
  Cluster cluster(*this, survivor);
  cluster.Grow(other, cost);
  for (; cluster.GetEntries().size() > 1; cluster.Halve())
    if (CheckCollapse(cluster)) return ApplyCollapse(cluster);
}

/// Fills the sets of the collapse. Returns false when it is refused.
bool QMDecimator::CheckCollapse(Cluster& cluster) {
  ClearCollapse();
  for (const Cluster::Entry& entry : cluster.GetEntries()) AddTipWithMates(_nodes[entry.node].tips[0]);
  CollectTriangles(GetPosition(cluster.GetTarget()));
  if (_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::QMCollapse_IsAcceptable) && !IsAcceptable())
    return false;
  TrianglePair obstacle;
  return IsCollapseIntersectionFree(obstacle);
}

bool QMDecimator::IsAcceptable() const {
  return std::all_of(_geometries.begin(), _geometries.end(), [&](const TriangleGeometry& moved) {
    return KeepsShape(moved.formerPosition, moved.corners[0], moved.corners[1], moved.corners[2],
                      _resolution);
  });
}

void QMDecimator::ApplyCollapse(const Cluster& cluster) {
  const int target = cluster.GetTarget();
  CollapseTips(GetPosition(target));
  for (const Cluster::Entry& entry : cluster.GetEntries())
    if (entry.node != target) MergeNodes(target, entry.node);

  for (const int node : std::exchange(_emptiedNodes, {})) {
    if (!_graph.IsNodeValid(node) || !_nodes[node].tips.empty()) continue;
    for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, node)) Dequeue(bar);
    _graph.RemoveNode(node);
  }
  for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, target)) ComputeBarCost(bar);
}

/// The graph has no fans, so the bars are simply laid anew. Two that come to join the same nodes become one.
void QMDecimator::MergeNodes(int kept, int removed) {
  Node& heir = _nodes[kept];
  const Node node = std::exchange(_nodes[removed], {});
  heir.isFixed |= node.isFixed;
  heir.isOnLine |= node.isOnLine;
  heir.quadric += node.quadric;
  for (QORPolyOverlayTip* tip : node.tips) {
    heir.tips.push_back(tip);
    _nodeOfTip.Update(tip, kept);
  }

  std::vector<std::pair<int, bool>> neighbours;
  for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, removed)) {
    Dequeue(bar);
    if (const int mate = _graph.GetMate(bar, removed); mate != kept)
      neighbours.emplace_back(mate, _bars[bar].isConstraint);
  }
  _graph.RemoveNode(removed);
  for (const auto& [mate, isConstraint] : neighbours) {
    int bar = _graph.FindBar(mate, kept);
    if (!bar) {
      ThrowIfFailed(_graph.AddBar(kept, mate, bar));
      _bars.emplace_back();
    }
    _bars[bar].isConstraint |= isConstraint;
  }
}

void QMDecimator::RemoveTip(QORPolyOverlayTip* tip) {
  QORPolyOverlayBaseDecimator::RemoveTip(tip);
  int node = 0;
  if (!_nodeOfTip.Locate(tip, node)) return;
  _nodeOfTip.Remove(tip);
  std::erase(_nodes[node].tips, tip);
  if (_nodes[node].tips.empty()) _emptiedNodes.push_back(node);
}
