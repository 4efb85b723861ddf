#include "QORPolyOverlayValenceDecimator.h"

#include <algorithm>

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;
using ValenceDecimator = QORPolyOverlayValenceDecimator;

HRESULT ValenceDecimator::Run() {
  ElementSetObserver touched(_overlay, true);
  HRESULT code = PrepareTree();
  if (SUCCEEDED(code)) code = BuildBarGraph();
  if (FAILED(code)) return code;
  for (const Tip& key : _tipKeys)
    if (const int* node = _nodeOfTip.Find(FindTip(_overlay, key)); node && !_nodes[*node].isQueued)
      Enqueue(*node);

  while (!_queue.empty())
    if (FAILED(code = Collapse(std::get<2>(*_queue.begin())))) return code;

  if (!_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::IteratifImplicitGeo))
    return AddImplicitSegments(_overlay, FromBarClusters, /*allPoints=*/true);
  return AddImplicitElementsOnTips(_overlay, GetLiveTips(touched));
}

// ---- The graph

HRESULT ValenceDecimator::BuildBarGraph() {
  KeySet<std::size_t> joined;
  for (QORPolyOverlayPoint* point : _points) {
    const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    if (!tips[0] || !tips[1]) return E_FAIL;
    const int first = GetOrAddNode(tips[0]), second = GetOrAddNode(tips[1]);
    if (!first || !second) return E_OUTOFMEMORY;
    int bar = 0;
    if (first != second && joined.Insert(PairHash(std::min(first, second), std::max(first, second))) == S_OK)
      if (const HRESULT code = _graph.AddBar(first, second, bar); FAILED(code)) return code;
  }
  for (QORPolyOverlayPoint* point : _points)
    if (const HRESULT code = _overlay.RemovePoint(point); FAILED(code)) return code;
  return S_OK;
}

/// The new points have positions of their own, and those from before do not.
int ValenceDecimator::GetOrAddNode(QORPolyOverlayTip* tip) {
  if (const int* known = _nodeOfTip.Find(tip)) return *known;
  int node = 0;
  if (FAILED(_graph.AddNode(node))) return 0;
  std::vector<QORPolyOverlayTip*>& tips = _nodes.emplace_back().tips;
  const auto enter = [&](QORPolyOverlayTip* member) {
    if (member && _nodeOfTip.Insert(member, node) == S_OK) tips.push_back(member);
  };
  enter(tip);
  for (const QORPolyCopoint* side : tip->Points())
    if (!(side->owner->flags & QORPolyOverlayPoint::OwnPosition)) enter(GetTipOfSide(side->GetMate()));
  return node;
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

void ValenceDecimator::CollectCollapsingNodes(int number) {
  _collapsingNodes.RemoveAll();
  _collapsingNodes.Insert(number);
  for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, number))
    _collapsingNodes.Insert(_graph.GetMate(bar, number));

  if (reach <= 0) return;
  const QORMathPoint& target = _nodes[number].tips[0]->position;
  const auto staysAlone = [this](int other) {
    for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, other))
      if (!_collapsingNodes.Contains(_graph.GetMate(bar, other))) return false;
    return true;
  };
  std::vector<int> abandoned;
  for (const int neighbour : _collapsingNodes)
    for (const int bar : QORPolyBarGraphNodeBarIterator(_graph, neighbour)) {
      const int other = _graph.GetMate(bar, neighbour);
      if (_collapsingNodes.Contains(other)) continue;
      if (!staysAlone(other) || _nodes[other].tips[0]->position.DistanceTo(target) > reach) return;
      abandoned.push_back(other);
    }
  for (const int other : abandoned) _collapsingNodes.Insert(other);
}

HRESULT ValenceDecimator::Collapse(int number) {
  ClearCollapse();
  CollectCollapsingNodes(number);
  for (const int member : _collapsingNodes)
    for (QORPolyOverlayTip* tip : _nodes[member].tips) AddTipWithMates(tip);

  Node& node = _nodes[number];
  const QORMathPoint target = node.tips[0]->position;
  CollectTriangles(target);
  HRESULT code = node.isBlocked ? S_OK : IsCollapseIntersectionFree(node.obstacle);
  if (code == S_FALSE) {
    node.isBlocked = true;
    for (const Triangle& key : {node.obstacle.first, node.obstacle.second}) {
      _blockedBy.Insert(key, {});
      _blockedBy.Find(key)->push_back(number);
    }
    Enqueue(number);
    return code;
  }
  if (SUCCEEDED(code)) code = CollapseTips(target);
  if (FAILED(code)) return code;

  for (const int member : _collapsingNodes) RemoveNode(member);
  for (const int other : _nodesToUpdate)
    if (_nodes[other].isQueued) Enqueue(other);
  _nodesToUpdate.RemoveAll();
  return S_OK;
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
