/*
 * Collapses bars of the graph by merging one end node into the other and clearing up the bars that
 * then lie on each other. Collapse first analyses each bar that joins the two nodes and may refuse
 * with S_FALSE while the graph is still unchanged. After the merge it takes one of two ways: a
 * single plain bar needs just one side of each triangle removed, while other cases join parallel
 * bars around the kept node and then drop the loose ones.
 */
#include "QORPolyBodyBarGraphCollapser.h"

#include <algorithm>

#include "PolyDecimateDebugObservers.h"
#include "PolyDecimateGraph.h"
#include "PolySmallVector.h"

using namespace Poly::Decimate;
using Collapser = QORPolyBodyBarGraphCollapser;

// Merging edge bars implies force, so in that mode Collapse doesn't refuse a blocked bar.
Collapser::QORPolyBodyBarGraphCollapser(Graph& graph, bool force, bool mergeEdgeBars)
    : _graph(graph), _isForced(force || mergeEdgeBars) {
  if (const int level = GetDebugLevel())
    _debugObserver = std::make_unique<QORPolyBodyBarGraphCollapserDebugObserver>(level);
}

Collapser::Analysis Collapser::AnalyseCollapseBar(int bar, int kept, int merged) const {
  const auto isOnCurve = [&](int side) { return _graph.IsEdgeBar(side) || _graph.IsBoundaryBar(side); };
  const auto isRemovable = [&](int side) { return !isOnCurve(side) && !_graph.IsCutBar(side); };
  // Seams of a texture may grow together, where the cost of the collapse allows it; other cuts may not.
  const bool hasTexture = HasTexture(_graph, kept) || HasTexture(_graph, merged);
  const auto mayMerge = [&](int side) { return hasTexture ? !isOnCurve(side) : isRemovable(side); };
  Analysis analysis;
  Graph::Triangle triangles[2];
  int nbTriangles = 0;
  for (int i = 0; i < 2; ++i) {
    if (!_graph.GetTriangle(i == 0 ? kept : merged, bar, triangles[i])) continue;
    ++nbTriangles;
    const int second = triangles[i].bars[1], third = triangles[i].bars[2];
    // One of the two other sides is enough: with the bar gone they lie on each other, and removing
    // one closes the gap. With a texture, a triangle between two cuts has no side to remove and
    // yet isn't blocked; it counts as enclosed, so that Collapse joins its sides as parallel bars.
    analysis.sideBars[i] = isRemovable(second) ? second : isRemovable(third) ? third : 0;
    analysis.isEnclosed = analysis.isEnclosed || !analysis.sideBars[i];
    analysis.isBlocked = analysis.isBlocked || (!mayMerge(second) && !mayMerge(third));
  }
  analysis.isShared = nbTriangles == 2 && (triangles[0].bars[1] == triangles[1].bars[2] ||
                                           triangles[0].bars[2] == triangles[1].bars[1]);
  // Both triangles may have chosen the shared bar, which must not be removed twice.
  if (analysis.isShared) analysis.sideBars[1] = 0;
  return analysis;
}

HRESULT Collapser::Collapse(int kept, int merged) {
  Analysis last;
  int nbBars = 0;
  bool isBlocked = false, isEnclosed = false, isShared = false;
  // Walking around the node with fewer bars finds the same joining bars sooner. The sum less this
  // node gives the other one: for 4 and 9, with 9 the smaller, 4.
  const int smaller = _graph.GetNbBars(kept) < _graph.GetNbBars(merged) ? kept : merged;
  for (const int bar : BarsAt(_graph, smaller)) {
    if (_graph.GetMate(bar, smaller) != kept + merged - smaller) continue;
    last = AnalyseCollapseBar(bar, kept, merged);
    ++nbBars;
    isBlocked = isBlocked || last.isBlocked;
    isEnclosed = isEnclosed || last.isEnclosed;
    isShared = isShared || last.isShared;
  }
  if (isBlocked && !_isForced) return S_FALSE;

  if (_debugObserver) _debugObserver->PrepareToCollapse(_graph, kept, merged);
  // The nodes are merged first, so that a refusal finds the triangles whole.
  HRESULT result = _graph.MergeNodes(kept, merged);
  if (FAILED(result)) return result;
  // The side bars in the last analysis cover everything only when a single bar joined the nodes.
  if (nbBars > 1 || isEnclosed || isShared) {
    result = FirstFailure(MergeParallelBars(kept), S_OK);
    result = FirstFailure(result, RemoveLooseBars(kept));
  } else {
    for (const int bar : last.sideBars)
      if (bar) result = FirstFailure(result, _graph.RemoveBar(bar));
  }
  if (_debugObserver) _debugObserver->ReactToCollapse(_graph, kept, merged);
  return result;
}

/// Closes each loop of two bars at the node; the bar with the lower number stays.
HRESULT Collapser::MergeParallelBars(int node) {
  HRESULT result = S_FALSE;
  // The bars are listed first because merging changes the fan that is being walked. Listed bars
  // may be gone when their turn comes, hence the test for validity.
  Poly::SmallVector<int, 16> bars;
  for (const int bar : BarsAt(_graph, node)) bars.push_back(bar);
  for (int bar : bars)
    while (SUCCEEDED(result) && _graph.IsBarValid(bar)) {
      const int next = _graph.NextBarInFan(node, bar), far = _graph.GetMate(bar, node);
      if (!next || next == bar || _graph.GetMate(next, node) != far) break;
      // The pair named first is the one that stays. For bar 7 followed by 5 the arguments are
      // swapped, 5 stays, and the loop goes on from 5, which may have a further twin.
      result = bar < next ? _graph.MergeBars(node, bar, far, next) : _graph.MergeBars(far, next, node, bar);
      bar = std::min(bar, next);
    }
  return result;
}

/// Takes away what is left of triangles that had no neighbours, or lay back to back.
HRESULT Collapser::RemoveLooseBars(int node) {
  // A bar is loose when neither of its sides has a triangle, unless it is a wire in a free cell.
  Poly::SmallVector<int, 4> loose;
  for (const int bar : BarsAt(_graph, node)) {
    Graph::Triangle triangle;
    const bool isUsed = _graph.GetTriangle(node, bar, triangle) ||
                        _graph.GetTriangle(_graph.GetMate(bar, node), bar, triangle) ||
                        (_graph.IsWireBar(bar) && _graph.IsFreeCell(_graph.GetBarCell(bar)));
    if (!isUsed) loose.push_back(bar);
  }
  HRESULT result = S_OK;
  for (const int bar : loose) {
    // The far node has to be read while the bar still exists. It goes too when this was its last
    // bar, but the node itself stays.
    const int far = _graph.GetMate(bar, node);
    result = FirstFailure(result, _graph.RemoveBar(bar));
    if (_graph.GetNbBars(far) == 0) result = FirstFailure(result, _graph.RemoveNode(far));
  }
  return result;
}
