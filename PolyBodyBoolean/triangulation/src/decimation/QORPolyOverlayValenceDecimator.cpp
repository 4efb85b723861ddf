// A pass with a tolerance finds pairs of tips that should become one. Merged pair by pair, a chain of such
// pairs could draw a tip far away. So the pairs are the bars of a graph whose nodes are collapsed as stars:
// one node pulls all its neighbours onto itself, and these leave the graph with all their bars, so that no
// tip moves twice. The node with the fewest bars, its valence, comes first, because it has the fewest other
// choices. Where a `reach` is given, the star meets at that of its tips from which all others are within
// reach; if there is none, those that are too far away stay behind.
//
// A collapse that would make triangles cross is put off. `_blockedBy` remembers the two triangles that are in
// the way, and the node is tried again once one of them changes. When only such nodes are left, they collapse
// all the same.

#include "QORPolyOverlayValenceDecimator.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using ValenceDecimator = QORPolyOverlayValenceDecimator;

HRESULT ValenceDecimator::Run() {
  return Poly::CodeOf([&] {
    ElementSetObserver touched(_overlay, true);
    PrepareTree();
    BuildBarGraph();
    for (const Tip& key : _tipKeys)
      if (const int* node = _nodeOfTip.Find(FindTip(_overlay, key)); node && !_nodes[*node].isQueued)
        Enqueue(*node);
    while (!_queue.empty()) Collapse(std::get<2>(*_queue.begin()));
    ThrowIfFailed(_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IteratifImplicitGeo)
                      ? AddImplicitElementsOnTips(_overlay, GetLiveTips(touched))
                      : AddImplicitSegments(_overlay, FromBarClusters, /*allPoints=*/true));
  });
}

// ---- The graph

void ValenceDecimator::BuildBarGraph() {
  if (reach > 0) FindNearestTips();
  KeySet<std::size_t> joined;
  for (QORPolyOverlayPoint* point : _points) {
    const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    if (!tips[0] || !tips[1]) ThrowExceptionHR(E_FAIL);
    const int first = GetOrAddNode(tips[0]), second = GetOrAddNode(tips[1]);
    if (!first || !second) ThrowExceptionHR(E_OUTOFMEMORY);
    int bar = 0;
    if (first != second && (reach <= 0 || FindCentre(std::array{first, second})) &&
        joined.Insert(PairHash(std::min(first, second), std::max(first, second))) == S_OK)
      ThrowIfFailed(_graph.AddBar(first, second, bar));
  }
  for (QORPolyOverlayPoint* point : _points) ThrowIfFailed(_overlay.RemovePoint(point));
}

void ValenceDecimator::FindNearestTips() {
  for (const QORPolyOverlayPoint* point : _points) {
    const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    if (!tips[0] || !tips[1]) continue;
    const double squareDistance = tips[0]->position.SquareDistanceTo(tips[1]->position);
    for (const int i : {0, 1}) {
      const Neighbour found = {squareDistance, tips[1 - i]};
      Neighbour* nearest = _nearest.Find(tips[i]);
      if (!nearest)
        _nearest.Insert(tips[i], found);
      else if (std::pair(found.squareDistance, found.tip->id) <
               std::pair(nearest->squareDistance, nearest->tip->id))
        *nearest = found;
    }
  }
}

QORPolyOverlayTip* ValenceDecimator::FindPartner(const QORPolyOverlayTip* tip) const {
  const Neighbour* nearest = _nearest.Find(tip);
  return nearest && _nearest.Find(nearest->tip)->tip == tip ? nearest->tip : nullptr;
}

int ValenceDecimator::GetOrAddNode(QORPolyOverlayTip* tip) {
  if (const int* known = _nodeOfTip.Find(tip)) return *known;
  int node = 0;
  if (FAILED(_graph.AddNode(node))) return 0;
  _nodes.emplace_back();
  AddToNode(node, tip);
  if (QORPolyOverlayTip* partner = FindPartner(tip)) AddToNode(node, partner);
  return node;
}

/// Adds the tip and those that coincided with it before. The new points have positions of their own, and
/// those from before do not.
void ValenceDecimator::AddToNode(int node, QORPolyOverlayTip* tip) {
  const auto add = [&](QORPolyOverlayTip* member) {
    if (member && _nodeOfTip.Insert(member, node) == S_OK) _nodes[node].tips.push_back(member);
  };
  add(tip);
  for (const QORPolyCopoint* side : tip->Points())
    if (!(side->owner->flags & QORPolyOverlayPoint::OwnPosition)) add(GetTipOfSide(side->GetMate()));
}

/// Returns the tip from which the farthest tip of these nodes is nearest, or null if that one is beyond
/// reach.
const QORPolyOverlayTip* ValenceDecimator::FindCentre(std::span<const int> nodes) const {
  const QORPolyOverlayTip* centre = nullptr;
  double least = reach * reach;
  // What is too far from one tip is so from most others, too, and spares them the search.
  const QORPolyOverlayTip* tooFar = nullptr;
  const auto getFarthest = [&](const QORPolyOverlayTip* tip) {
    double most = tooFar ? tip->position.SquareDistanceTo(tooFar->position) : 0;
    if (most > least) return most;
    for (const int node : nodes)
      for (const QORPolyOverlayTip* other : _nodes[node].tips) {
        most = std::max(most, tip->position.SquareDistanceTo(other->position));
        if (most <= least) continue;
        tooFar = other;
        return most;
      }
    return most;
  };
  for (const int node : nodes)
    for (const QORPolyOverlayTip* tip : _nodes[node].tips) {
      const double most = getFarthest(tip);
      if (most > least || (most == least && centre)) continue;
      least = most;
      centre = tip;
    }
  return centre;
}

/// Also moves a node that is in the queue to its new place.
void ValenceDecimator::Enqueue(int number) {
  Node& node = _nodes[number];
  if (node.isQueued) _queue.erase(node.rank);
  double sum = 0;
  for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, number))
    sum += node.tips[0]->position.SquareDistanceTo(_nodes[_graph.GetMate(bar, number)].tips[0]->position);
  const int priority = node.isBlocked * _graph.GetMaxNodeIndex() + _graph.GetNbBars(number);
  node.rank = {priority, priority == 0 ? 0 : sum / priority, number};
  node.isQueued = true;
  _queue.insert(node.rank);
}

void ValenceDecimator::RemoveNode(int number) {
  Node& node = _nodes[number];
  if (node.isQueued) _queue.erase(node.rank);
  for (const QORPolyOverlayTip* tip : node.tips) _nodeOfTip.Remove(tip);
  node = {};
  for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, number))
    _nodesToUpdate.Insert(_graph.GetMate(bar, number));
  _graph.RemoveNode(number);
}

// ---- One collapse

/// Returns the nodes that would lose all their bars if these went.
std::vector<int> ValenceDecimator::FindAbandonedNodes(const std::vector<int>& nodes) const {
  KeySet<int> leaving, others;
  for (const int node : nodes) leaving.Insert(node);
  for (const int node : nodes)
    for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, node))
      if (const int other = _graph.GetMate(bar, node); !leaving.Contains(other)) others.Insert(other);
  const auto keepsBar = [&](int other) {
    for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, other))
      if (!leaving.Contains(_graph.GetMate(bar, other))) return true;
    return false;
  };
  std::vector<int> abandoned;
  for (const int other : others)
    if (!keepsBar(other)) abandoned.push_back(other);
  return abandoned;
}

/// Returns the place at which these nodes meet.
QORMathPoint ValenceDecimator::CollectCollapsingNodes(int number) {
  const QORPolyOverlayTip* target = _nodes[number].tips[0];
  std::vector<int> nodes = {number};
  for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, number))
    nodes.push_back(_graph.GetMate(bar, number));
  if (reach > 0) {
    std::vector<int> all = nodes;
    for (const int node : FindAbandonedNodes(nodes)) all.push_back(node);
    if (const QORPolyOverlayTip* centreOfAll = FindCentre(all)) {
      nodes = all;
      target = centreOfAll;
    } else if (const QORPolyOverlayTip* centre = FindCentre(nodes)) {
      target = centre;
    } else {
      std::erase_if(nodes, [&](int node) {
        return node != number && std::ranges::any_of(_nodes[node].tips, [&](const QORPolyOverlayTip* tip) {
                 return tip->position.SquareDistanceTo(target->position) > reach * reach;
               });
      });
    }
  }
  _collapsingNodes.RemoveAll();
  for (const int node : nodes) _collapsingNodes.Insert(node);
  return target->position;
}

void ValenceDecimator::Collapse(int number) {
  ClearCollapse();
  QORMathPoint target = CollectCollapsingNodes(number);
  std::vector<QORPolyOverlayTip*> tips;
  for (const int member : _collapsingNodes)
    for (QORPolyOverlayTip* tip : _nodes[member].tips) {
      AddTipWithMates(tip);
      tips.push_back(tip);
    }
  if (reach > 0) target = MoveIntoPlanesOfTips(tips, target);

  Node& node = _nodes[number];
  CollectTriangles(target);
  if (!node.isBlocked && !IsCollapseIntersectionFree(node.obstacle)) {
    node.isBlocked = true;
    for (const Triangle& key : {node.obstacle.first, node.obstacle.second}) {
      _blockedBy.Insert(key, {});
      _blockedBy.Find(key)->push_back(number);
    }
    Enqueue(number);
    return;
  }
  CollapseTips(target);

  for (const int member : _collapsingNodes) RemoveNode(member);
  for (const int other : _nodesToUpdate)
    if (_nodes[other].isQueued) Enqueue(other);
  _nodesToUpdate.RemoveAll();
}

// ---- What the edits of a collapse mean for the other nodes

void ValenceDecimator::RemoveTip(QORPolyOverlayTip* tip) {
  QORPolyOverlayBaseDecimator::RemoveTip(tip);
  int node = 0;
  if (!_nodeOfTip.Locate(tip, node)) return;
  _nodeOfTip.Remove(tip);
  std::erase(_nodes[node].tips, tip);
  _collapsingNodes.Insert(node);
}

void ValenceDecimator::PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) {
  QORPolyOverlayBaseDecimator::PrepareToRemoveTriangle(face, triangle);
  ReleaseNodesBlockedBy(Triangle(face, triangle));
}

void ValenceDecimator::ReactToTriangleChange(QORPolyOverlayFace* face, int triangle) {
  ReleaseNodesBlockedBy(Triangle(face, triangle));
}

void ValenceDecimator::ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle,
                                             int formerVertex, int newVertex) {
  QORPolyOverlayBaseDecimator::ReactToUpdateTriangle(face, formerTriangle, triangle, formerVertex, newVertex);
  ReleaseNodesBlockedBy(Triangle(face, formerTriangle));
}

void ValenceDecimator::ReleaseNodesBlockedBy(const Triangle& key) {
  const std::vector<int>* blocked = _blockedBy.Find(key);
  if (!blocked) return;
  for (const int number : *blocked) {
    Node& node = _nodes[number];
    if (!node.isBlocked || (node.obstacle.first != key && node.obstacle.second != key)) continue;
    node.isBlocked = false;
    _nodesToUpdate.Insert(number);
  }
  _blockedBy.Remove(key);
}
