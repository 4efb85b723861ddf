/*
 * Collapses the bars of a graph in order of cost. ComputeAllBarCosts prices them,
 * GetBarsToCollapse hands out the cheapest one that can still be placed, and CollapseBar merges
 * its two nodes and prices the bars around the kept one again. The members _selected, _frames and
 * _positions carry the decision from SelectBar to MayCollapse and PrepareToMergeNodes, so a bar
 * has to be selected before it is collapsed. Initialize must succeed first, and Release drops all
 * that belongs to one graph.
 */
#include "QORPolyBodyDecimatorQMPlugin.h"

#include <algorithm>
#include <cmath>

#include "QORPolyBodyBarGraphTargetPercentageObserver.h"

using namespace Poly::Decimate;
using Plugin = QORPolyBodyDecimatorQMPlugin;

namespace {

constexpr double Degree = QORPI / 180;
constexpr double SharpAngle = 20 * Degree;  ///< an edge bar that is bent by more is sharp in any case
/// A flatter one stays sharp while it leaves its first line by less than this angle, and than this share of
/// the mean length of bars.
constexpr double LineAngle = 25 * Degree, LineDistanceShare = 0.2;

}  // namespace

void Plugin::SetChordalDeviation(double deviation, double edgeDeviation) {
  // A negative edgeDeviation means that edges follow the general value: (0.1, -1) gives 0.1 for
  // both, while (0.1, 0) keeps 0 on the edges.
  const double inner = std::max(deviation, 0.0), onEdges = edgeDeviation >= 0 ? edgeDeviation : deviation;
  // Equal values leave early, because a change costs a new pass over the whole graph.
  if (inner == _chordalDeviation && onEdges == _edgeChordalDeviation) return;
  _chordalDeviation = inner;
  _edgeChordalDeviation = onEdges;
  // Before Initialize the values are only stored; Initialize passes the one for edges on to the
  // checker it creates.
  if (!_graph) return;
  _checker->SetEdgeChordalDeviation(onEdges);
  ComputeAllBarCosts();
}

HRESULT Plugin::Initialize(Graph& graph) {
  // Lets go of an earlier graph first, so that the observer does not stay registered there.
  Release();
  // Three dimensions are taken by the position, and each constraint adds one more; the solver has
  // to hold them all.
  if (settings.constraintCount > QORPolyQMSolver::MaxDimension - 3) return E_INVALIDARG;
  graph.ComputeForcedTopology(settings.freezeBoundaryBars, settings.freezeAngleTolerance,
                              settings.constraintCount);
  _graph = &graph;
  _dimension = 3 + settings.constraintCount;
  _solver = QORPolyQMSolver::New(_dimension, graph.GetNbDataLayers());
  HRESULT result = PrepareLayers();
  if (SUCCEEDED(result)) {
    ComputeNodeQuadrics();
    _heap.emplace(graph);
    result = ComputeAllBarCosts();
  }
  if (FAILED(result)) {
    Release();
    return result;
  }
  _checker.emplace(graph, settings.mergeEdgeBars, settings.detectOutputSmoothEdges);
  _checker->SetEdgeChordalDeviation(_edgeChordalDeviation);
  _collapser.emplace(graph, false, settings.mergeEdgeBars);
  graph.RegisterObserver(&_observer);
  _positions.resize(graph.GetNbFrames());
  return S_OK;
}

HRESULT Plugin::Release() {
  if (_graph) _graph->UnregisterObserver(&_observer);
  _collapser.reset();
  _checker.reset();
  _heap.reset();
  _frames = {};
  _selected = {};
  _graph = nullptr;
  return S_OK;
}

// ---- choosing ----

HRESULT Plugin::GetMergeNodes(int bar, int& kept, int& removed) {
  const int a = _graph->Node0(bar), b = _graph->Node1(bar), lower = std::min(a, b);
  const Graph::Type typeA = _graph->GetForcedNodeType(a), typeB = _graph->GetForcedNodeType(b);
  const auto choose = [&]() {
    if (_graph->GetForcedBarType(bar) == Graph::Frozen) return 0;
    // An edge bar shrinks towards its more constrained end: of two edge nodes the lower index
    // stays, and an edge node gives way to a node of another type. If neither end is an edge node,
    // allowVertexMerge decides.
    if (!settings.mergeEdgeBars && _graph->GetForcedBarType(bar) == Graph::Edge) {
      if (typeA == Graph::Edge) return typeB == Graph::Edge ? lower : b;
      return typeB == Graph::Edge || settings.allowVertexMerge ? a : 0;
    }
    const bool isOpenA = _graph->IsBoundaryNode(a), isOpenB = _graph->IsBoundaryNode(b);
    if (settings.mergeEdgeBars || (typeA == Graph::Face && typeB == Graph::Face)) {
      // If just one node is on the boundary it is the one to stay, which keeps the boundary from
      // being pulled inwards.
      if (isOpenA != isOpenB) return isOpenA ? a : b;
      // Both nodes are on the boundary but the bar runs through the inside, so merging them would
      // pinch the surface together.
      if (isOpenA && !_graph->IsBoundaryBar(bar)) return 0;
      // The comparison relies on the order of the values in Graph::Type: the node with the lower
      // one stays.
      return typeA == typeB ? lower : typeA < typeB ? a : b;
    }
    // A plain node of the boundary may also go along it into a corner that is frozen.
    const bool isAlongBoundary = _graph->IsBoundaryBar(bar) && settings.freezeBoundaryBars;
    if (typeA == Graph::Face) return !isOpenA || isAlongBoundary ? b : 0;
    return typeB == Graph::Face && (!isOpenB || isAlongBoundary) ? a : 0;
  };
  kept = choose();
  // The sum gives the other node without a second case: for nodes 4 and 9 with 9 kept, 13 - 9 = 4
  // is removed.
  removed = kept ? a + b - kept : 0;
  return kept ? S_OK : S_FALSE;
}

HRESULT Plugin::GetBarsToCollapse(QORRawCollint& bars) {
  // The list holds one bar at most; S_FALSE with an empty list means that the target is reached or
  // no bar is left.
  bars.RemoveAll();
  if (settings.target && settings.target->IsDone()) return S_FALSE;
  int bar;
  const HRESULT result = SelectBar(bar);
  if (result == S_OK) bars.Append(bar);
  return result;
}

HRESULT Plugin::SelectBar(int& bar) {
  // Queued costs may be out of date, so the top bar is priced again before it is trusted. Queued
  // at 2 and now at 3, it goes back under 3 and the next top has its turn. Each pass selects a
  // bar, raises its cost or removes it, so the loop ends. A selected bar stays in the heap for
  // now.
  while ((bar = _heap ? _heap->Top() : 0)) {
    _selected.bar = bar;
    // A collapse nearby may have changed the types of its nodes since the bar was queued.
    const bool mayMerge = GetMergeNodes(bar, _selected.kept, _selected.removed) == S_OK;
    const double cost = mayMerge ? FindPlacement() : Refusal;
    if (cost <= _heap->GetCost(bar)) return S_OK;
    if (IsAffordable(cost))
      _heap->Update(bar, 0, cost);
    else
      Reject(bar);
  }
  _selected = {};
  return S_FALSE;
}

/// Places the selected bar in all frames where the checker accepts it, and returns what that costs. A cost
/// above the queued one is that of a place which has not been checked: cheaper bars come before it.
double Plugin::FindPlacement() {
  const double queued = _heap->GetCost(_selected.bar);
  Collapse collapse = _selected;
  for (collapse.frame = 0; collapse.frame < _graph->GetNbFrames(); ++collapse.frame) {
    Placement& placement = _frames[collapse.frame].placement;
    placement = EvaluateBar(collapse);
    if (placement.cost == Refusal) return Refusal;
    // A solved position is of no use if the layer data cannot be solved along with it; the fixed
    // candidates are then tried instead.
    if (placement.choice == Solved && FAILED(SolveLayerData(collapse)))
      placement = EvaluateCandidates(collapse);
    _positions[collapse.frame] = GetPosition(collapse, placement);
  }
  if (_frames.size() > 1) {
    // With several frames there is no second try: the queued cost makes SelectBar accept the bar,
    // and a refusal drops it.
    const bool isSound =
        _checker->CheckPlacement(_selected.bar, _selected.kept, _selected.removed, _positions);
    return isSound ? queued : Refusal;
  }

  // With one frame, the other candidates have their turn, the cheaper one first.
  Placement& placement = _frames[0].placement;
  // A candidate that fails the check is struck out, and the next one is chosen. Queued at 1 with
  // candidates at 1 and 4, a failure of the first leaves 4; this ends the loop unchecked, and
  // SelectBar queues the bar again under 4.
  while (placement.cost <= queued &&
         !_checker->CheckPlacement(_selected.bar, _selected.kept, _selected.removed, _positions)) {
    if (placement.choice == Solved) return Refusal;
    placement.candidates[placement.choice - 1] = Refusal;
    placement.ChooseCandidate();
    _positions[0] = GetPosition(_selected, placement);
  }
  return placement.cost;
}

void Plugin::Reject(int bar) {
  _heap->Remove(bar);
  _selected = {};
}

// ---- collapsing ----

bool Plugin::MayCollapse() {
  const int bar = _selected.bar, kept = _selected.kept, removed = _selected.removed;
  // A closed piece of surface ends as two equal triangles, an open one without any.
  const bool avoidDuplicates = settings.avoidDuplicateTriangles || settings.ensureOneTriangle;
  if (!_checker->CheckTopology(kept, removed, avoidDuplicates)) return false;
  if (settings.ensureOneTriangle && !_checker->LeavesTriangles(kept, removed)) return false;
  if (settings.edgeBarCosLimit != 1 &&
      !_checker->CheckEdgeBarAngles(bar, kept, removed, _positions, settings.edgeBarCosLimit))
    return false;
  return !settings.target || settings.target->CanCollapse(*_graph, kept, removed);
}

HRESULT Plugin::CollapseBar(int bar) {
  // Only the bar selected last may be collapsed, as the stored positions and placements belong to
  // it.
  if (!_graph || !bar || bar != _selected.bar) return S_FALSE;
  const int kept = _selected.kept;
  // The selection has to stay in place during the collapse, since PrepareToMergeNodes compares its
  // nodes with it.
  HRESULT result = MayCollapse() ? _collapser->Collapse(kept, _selected.removed) : S_FALSE;
  if (result != S_OK) {
    Reject(bar);
    return result;
  }
  _selected = {};
  // A node that has lost its last bar would stay behind alone.
  if (_graph->GetNbBars(kept) == 0) return _graph->RemoveNode(kept);
  // The kept node has moved and taken over the quadrics of the other, so the costs of its bars no
  // longer hold.
  for (const int other : BarsAt(*_graph, kept))
    if (result = RenewBarCost(other); FAILED(result)) return result;
  return S_OK;
}

HRESULT Plugin::PrepareToMergeNodes(int kept, int removed) {
  if (kept != _selected.kept || removed != _selected.removed) return S_OK;
  const ChartVertices chartVertices = FindChartVertices();
  // The bars of both nodes stay in the heap, under their old costs, until they are costed again.
  for (int frame = 0; frame < _graph->GetNbFrames(); ++frame) {
    _graph->SetPosition(kept, _positions[frame], frame);
    const Choice choice = _frames[frame].placement.choice;
    if (_graph->GetNbDataLayers() == 0) continue;
    // KeptNode needs no new data, since the node stays where its data already fits; its textures
    // are still spread.
    if (choice == Solved)
      WriteSolvedData(frame);
    else if (choice != KeptNode)
      CopyMergedData(frame, choice == Midpoint);
    SpreadTextures(frame, chartVertices);
  }
  AddMergedQuadrics(kept, removed);
  return S_OK;
}

HRESULT Plugin::PrepareToRemoveBar(int bar) {
  _heap->Remove(bar);
  return S_OK;
}

// ---- afterwards ----

HRESULT Plugin::PostProcessSharpEdges(QORSetOfInt& sharpBars) const {
  if (!settings.detectOutputSmoothEdges) return S_FALSE;
  if (!_graph) return E_FAIL;
  const auto startOf = [&](int bar) { return _graph->GetPosition(_graph->Node0(bar)); };
  const auto endOf = [&](int bar) { return _graph->GetPosition(_graph->Node1(bar)); };
  double meanLength = 0;
  // Dividing inside the loop avoids a division by zero for a graph without bars.
  for (const int bar : Bars(*_graph)) meanLength += (endOf(bar) - startOf(bar)).Norm() / _graph->GetNbBars();

  const auto followsItsLine = [&](int bar) {
    const auto found = _checker->GetReferenceLines().find(bar);
    // A bar without a reference line has nothing to stray from and counts as following it.
    if (found == _checker->GetReferenceLines().end()) return true;
    const auto& line = found->second;
    const double angle = (line.second - line.first).GetAngleTo(endOf(bar) - startOf(bar));
    // The direction of a bar does not matter, so 170 degrees count as 10. With a mean length of
    // 10, both ends must also lie within 2 of the line.
    return std::min(angle, QORPI - angle) < LineAngle &&
           std::max(line.DistanceTo(startOf(bar)), line.DistanceTo(endOf(bar))) <
               LineDistanceShare * meanLength;
  };
  for (const int bar : Bars(*_graph)) {
    const double angle = _graph->IsEdgeBar(bar) ? GetDihedralAngle(*_graph, bar) : 0.0;
    // An edge bar bent by 25 degrees is sharp at once, one bent by 10 only if it follows its line,
    // and a flat one is not.
    if (angle > SharpAngle || (angle > 0 && followsItsLine(bar))) sharpBars.Insert(bar);
  }
  return S_OK;
}
