// What the collapse of a bar costs, and where it leaves the node. `GetRestriction` says where the node may
// lie, and `Place` finds the cheapest place there. The node moves later, in `PrepareToMergeNodes`.

#include <algorithm>
#include <cmath>

#include "QORPolyBodyDecimatorQMPlugin.h"
#include "QORTolerance.h"

using namespace Poly::Decimate;
using Plugin = QORPolyBodyDecimatorQMPlugin;

namespace {

/// A cost below this share of the bar's squared length is 0, so that flat parts go in the order of lengths.
/// It is what the rounding of coordinates to single precision makes of a flat part. Much more would let a
/// finely meshed curved surface count as flat, and so leave any deviation that a caller has set.
constexpr double NegligibleCost = 0x1p-32;
/// A solution is not trusted when its squared distance from a node exceeds so many squared lengths.
constexpr double FarSolution = 4;

/// Returns true if the normals of the triangles (c, a, b) and (c, b, d) have a cosine below the limit.
bool IsFolded(const QORMathPoint& a, const QORMathPoint& c, const QORMathPoint& b, const QORMathPoint& d,
              double limit) {
  const QORMathVector first = (b - c) ^ (a - c), second = (d - c) ^ (b - c);
  const double product = first * second;
  if (limit == 0 || limit * product < 0) return product < 0;
  const double bound = limit * limit * first.SquareNorm() * second.SquareNorm();
  return limit > 0 ? bound > product * product : product * product > bound;
}

/// Returns what is left where both restrictions hold: the stricter one, and nothing if each holds the node at
/// another end.
Graph::Restriction JoinRestrictions(Graph::Restriction a, Graph::Restriction b) {
  const auto [stricter, other] = std::minmax({a, b});
  return stricter == Graph::AtKept && other == Graph::AtRemoved ? Graph::Refused : stricter;
}

}  // namespace

HRESULT Plugin::ComputeAllBarCosts() {
  for (const int bar : Bars(*_graph))
    if (const HRESULT result = ComputeBarCost(bar); FAILED(result)) return result;
  return S_OK;
}

/// Queues the bar under the cost of its dearest frame, or takes it out of the heap.
HRESULT Plugin::ComputeBarCost(int bar) {
  Collapse collapse{bar};
  double cost = Refusal, squareLength = 0;
  int dearest = 0;
  if (GetMergeNodes(bar, collapse.kept, collapse.removed) == S_OK)
    for (; collapse.frame < _graph->GetNbFrames(); ++collapse.frame) {
      const double own = EvaluateBar(collapse).cost;
      if (collapse.frame == 0 || own > cost ||
          (cost == 0 && own == 0 && collapse.squareLength > squareLength)) {
        cost = own;
        squareLength = collapse.squareLength;
        dearest = collapse.frame;
      }
    }
  if (cost == 0) cost = -squareLength;
  if (IsAffordable(cost)) return _heap->Update(bar, dearest, cost);
  _heap->Remove(bar);
  return S_FALSE;
}

/// Queues a bar anew after a collapse at one of its ends. Quadrics are only ever added up, so what it cost
/// before is still a lower bound: `SelectBar` finds the true cost of the few bars that come to the top. Flat
/// ones go in the order of their lengths, which have changed.
HRESULT Plugin::RenewBarCost(int bar) {
  if (_frames.size() > 1 || !_heap->Contains(bar)) return ComputeBarCost(bar);
  if (_heap->GetCost(bar) > 0) return S_OK;
  const double squareLength =
      _graph->GetPosition(_graph->Node0(bar)).SquareDistanceTo(_graph->GetPosition(_graph->Node1(bar)));
  return _heap->Update(bar, 0, -squareLength);
}

/// Leaves the quadrics of the two nodes in the solver.
Plugin::Placement Plugin::EvaluateBar(Collapse& collapse) {
  collapse.squareLength = _graph->GetPosition(collapse.kept, collapse.frame)
                              .SquareDistanceTo(_graph->GetPosition(collapse.removed, collapse.frame));
  QuadricLayer& quadrics = _frames[collapse.frame].positionQuadrics;
  _solver->SetCoefficients(quadrics.GetPositionBlock(collapse.kept),
                           quadrics.GetPositionBlock(collapse.removed));
  return Place(collapse, GetRestriction(collapse));
}

Graph::Restriction Plugin::GetRestriction(const Collapse& collapse) const {
  const int bar = collapse.bar, kept = collapse.kept, removed = collapse.removed;
  // The cost holds the seams of a texture. Without one, cuts part normals and the like, and keep their shape.
  const bool hasTexture = HasTexture(*_graph, kept) || HasTexture(*_graph, removed);
  const bool holdCuts = !hasTexture && !settings.mergeEdgeBars && !settings.allowVertexMerge;
  Graph::Restriction byData = Graph::Anywhere;
  if (hasTexture || !settings.mergeEdgeBars)
    byData = _graph->GetTextureRestriction(kept, removed, bar, holdCuts);
  if (hasTexture && !TakesSolvedData(collapse)) byData = JoinRestrictions(byData, Graph::OnBar);

  if (settings.mergeEdgeBars) {
    static const double foldedFlat = std::cos(QORPI - QORGetDefaultTolerance().GetAngularTolerance());
    const Graph::Restriction byFeatures =
        JoinRestrictions(byData, GetFeatureRestriction(collapse, foldedFlat, true));
    if (_graph->IsBoundaryBar(bar))
      return JoinRestrictions(byFeatures, _graph->GetBoundaryRestriction(kept, removed, bar));
    return _graph->IsBoundaryNode(kept) ? JoinRestrictions(byFeatures, Graph::AtKept) : byFeatures;
  }

  const bool isOnCurve = _graph->IsEdgeBar(bar) || _graph->IsBoundaryBar(bar);
  const Graph::Type type = _graph->GetForcedNodeType(kept);
  const bool keptStays =
      isOnCurve ? type == Graph::Vertex : type != Graph::Face || _graph->IsBoundaryNode(kept);
  if (keptStays) return JoinRestrictions(byData, Graph::AtKept);
  return isOnCurve ? JoinRestrictions(byData, Graph::OnBar) : byData;
}

/// A node at which two triangles are folded beyond the limit has to stay, unless they are those of the bar.
Graph::Restriction Plugin::GetFeatureRestriction(const Collapse& collapse, double cosineLimit,
                                                 bool edgesOnly) const {
  bool hasFold[2] = {};
  for (int end = 0; end < 2; ++end) {
    const int node = end == 0 ? collapse.kept : collapse.removed;
    if (edgesOnly && _graph->GetNodeType(node) == Graph::Face) continue;
    const auto farEnd = [&](int bar) {
      return _graph->GetPosition(_graph->GetMate(bar, node), collapse.frame);
    };
    for (const int bar : BarsAt(*_graph, node)) {
      const int previous = _graph->PreviousBarInFan(node, bar), next = _graph->NextBarInFan(node, bar);
      if (!previous || !next || (edgesOnly && !_graph->IsEdgeBar(bar))) continue;
      if (!IsFolded(farEnd(previous), _graph->GetPosition(node, collapse.frame), farEnd(bar), farEnd(next),
                    cosineLimit))
        continue;
      if (bar == collapse.bar) return Graph::OnBar;
      hasFold[end] = true;
    }
  }
  if (hasFold[0]) return hasFold[1] ? Graph::Refused : Graph::AtKept;
  return hasFold[1] ? Graph::AtRemoved : Graph::Anywhere;
}

Plugin::Placement Plugin::Place(const Collapse& collapse, Graph::Restriction restriction) const {
  switch (restriction) {
    case Graph::AtKept:
      return {Evaluate(collapse, GetPoint(collapse.kept, collapse.frame)), KeptNode};
    case Graph::AtRemoved:
      return {Evaluate(collapse, GetPoint(collapse.removed, collapse.frame)), RemovedNode};
    case Graph::OnBar:
      return EvaluateCandidates(collapse);
    case Graph::Anywhere:
      return SolvePlacement(collapse);
    default:
      return {};
  }
}

double Plugin::Evaluate(const Collapse& collapse, const Point& point) const {
  const double cost = _solver->Evaluate(point.data());
  if (!std::isfinite(cost)) return Refusal;
  return cost < NegligibleCost * collapse.squareLength ? 0.0 : std::max(cost, 0.0);
}

Plugin::Placement Plugin::EvaluateCandidates(const Collapse& collapse) const {
  const Point a = GetPoint(collapse.kept, collapse.frame), b = GetPoint(collapse.removed, collapse.frame);
  Point middle;
  for (std::size_t i = 0; i < middle.size(); ++i) middle[i] = (a[i] + b[i]) / 2;
  Placement placement;
  placement.candidates = {Evaluate(collapse, a), Evaluate(collapse, b), Evaluate(collapse, middle)};
  placement.ChooseCandidate();
  return placement;
}

void Plugin::Placement::ChooseCandidate() {
  choice = candidates[0] < candidates[1] && candidates[0] < candidates[2] ? KeptNode
           : candidates[1] < candidates[2]                                ? RemovedNode
                                                                          : Midpoint;
  cost = candidates[choice - 1];
}

Plugin::Placement Plugin::SolvePlacement(const Collapse& collapse) const {
  Placement placement;
  if (FAILED(_solver->Solve(placement.solution.data(), nullptr)))
    return Place(collapse, JoinRestrictions(GetFeatureRestriction(collapse, 0, false), Graph::OnBar));

  const QORMathPoint solved = GetPosition(collapse, placement);
  const auto isFar = [&](int node) {
    return solved.SquareDistanceTo(_graph->GetPosition(node, collapse.frame)) >
           FarSolution * collapse.squareLength;
  };
  if (isFar(collapse.kept) || isFar(collapse.removed)) {
    placement.choice = Midpoint;
    const QORMathPoint middle = GetPosition(collapse, placement) - _origin;
    std::copy_n(middle.data(), 3, placement.solution.begin());
  }
  placement.cost = Evaluate(collapse, placement.solution);
  return placement;
}

QORMathPoint Plugin::GetPosition(const Collapse& collapse, const Placement& placement) const {
  const QORMathPoint& kept = _graph->GetPosition(collapse.kept, collapse.frame);
  const QORMathPoint& removed = _graph->GetPosition(collapse.removed, collapse.frame);
  if (placement.choice == Solved)
    return QORMathPoint(placement.solution[0], placement.solution[1], placement.solution[2]) + _origin;
  return placement.choice == KeptNode      ? kept
         : placement.choice == RemovedNode ? removed
                                           : (kept + removed) * 0.5;
}
