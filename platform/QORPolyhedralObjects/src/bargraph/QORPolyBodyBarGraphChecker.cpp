/*
 * Tests whether the types of bars and nodes in a body's bar graph match their surroundings, and
 * whether the loops of bars close and agree on one face. Each test returns error bits, which are
 * joined per node and then added to the caller's mask. The length of a loop sets no error bit; it
 * is only counted. The repairing run changes types alone and then checks the whole graph again.
 */
#include "QORPolyBodyBarGraphChecker.h"

#include "QORPolyBodyBarGraph.h"

using Checker = QORPolyBodyBarGraphChecker;
using Graph = QORPolyBodyBarGraph;

namespace {

unsigned CheckBar(const Graph& graph, int bar) {
  if (graph.IsEdgeBar(bar)) return 0;
  if (graph.IsWireBar(bar)) return Checker::BoundaryBar;
  // Each end of the bar gives the face on one side of it, so two different faces, say 3 and 4,
  // need an edge bar between them.
  const bool partsFaces = !graph.IsBoundaryBar(bar) && graph.GetAdjacentFace(graph.Node0(bar), bar) !=
                                                           graph.GetAdjacentFace(graph.Node1(bar), bar);
  return partsFaces ? Checker::EdgeBar : 0u;
}

unsigned CheckType(const Graph& graph, int node) {
  if (graph.GetNodeType(node) == Graph::Vertex) return 0;
  // Bars that join the same two nodes are one piece of an edge.
  int neighbours[2] = {};
  // Collects up to two different mates, with 0 for a free slot. Mates 5, 5 and 8 leave 5 and 8,
  // which calls for an edge node; a third mate, or 5 alone, calls for a vertex node. A node
  // without edge bars passes.
  for (const int bar : QORPolyBarGraphNodeBarIterator(graph, node)) {
    const int mate = graph.GetMate(bar, node);
    if (!graph.IsEdgeBar(bar) || mate == neighbours[0] || mate == neighbours[1]) continue;
    if (neighbours[1]) return Checker::ShouldBeVertexNode;
    neighbours[neighbours[0] != 0] = mate;
  }
  if (!neighbours[0]) return 0;
  if (!neighbours[1]) return Checker::ShouldBeVertexNode;
  return graph.GetNodeType(node) == Graph::Edge ? 0u : Checker::ShouldBeEdgeNode;
}

/// With `fromSmallestBar`, a loop is counted only at one of its sides.
unsigned CheckSide(const Graph& graph, int node, int bar, bool fromSmallestBar, Checker::Loops& loops) {
  const int face = graph.GetAdjacentFace(node, bar);
  // With no previous bar in the fan there is no loop to walk on this side, so no face may be
  // entered here.
  if (!graph.PreviousBarInFan(node, bar)) return face ? Checker::OpenLoop : 0u;
  if (!face) return Checker::MissingFace;
  unsigned errors = 0;
  int length = 0;
  bool isSmallest = true;
  QORPolyBarGraphNodeBarLoopIterator side(graph, node, bar);
  for (; !side.End(); ++side, ++length) {
    if (graph.GetAdjacentFace(side.GetNode(), side.GetBar()) != face) errors |= Checker::LoopAdjacencies;
    // A loop of bars 4, 7 and 9 is walked once from each side, but only the walk from bar 4 meets
    // no smaller bar.
    isSmallest = isSmallest && side.GetBar() >= bar;
  }
  if (!side.IsClosed()) return errors | Checker::OpenLoop;
  if (isSmallest || !fromSmallestBar)
    ++(length < 3 ? loops.degenerate : length == 3 ? loops.triangular : loops.longer);
  return errors;
}

unsigned CheckNode(const Graph& graph, int node, bool fromSmallestBar, Checker::Loops& loops) {
  unsigned errors = CheckType(graph, node);
  for (const int bar : QORPolyBarGraphNodeBarIterator(graph, node))
    errors |= CheckBar(graph, bar) | CheckSide(graph, node, bar, fromSmallestBar, loops);
  return errors;
}

HRESULT Report(unsigned errors, unsigned& mask) {
  // Bits are added and never cleared, so one mask can gather several checks if the caller sets it
  // to 0 first.
  mask |= errors;
  return errors ? S_FALSE : S_OK;
}

}  // namespace

HRESULT Checker::CheckBarGraph(const Graph& graph, Loops& loops, unsigned& mask) {
  loops = {};
  unsigned errors = 0;
  for (const int node : QORPolyBarGraphNodeIterator(graph)) {
    errors |= CheckNode(graph, node, true, loops);
    // The result can be dropped, because a bad vertex puts its bit into the errors.
    CheckAdjacentFaceSurfaceVertex(graph, node, errors);
  }
  return Report(errors, mask);
}

HRESULT Checker::CheckNodeAdjacencies(const Graph& graph, int node, Loops& loops, unsigned& mask) {
  loops = {};
  // Walks start at this node only, and the smallest bar of a loop may start elsewhere, so every
  // closed loop met is counted.
  return graph.IsNodeValid(node) ? Report(CheckNode(graph, node, false, loops), mask) : E_INVALIDARG;
}

HRESULT Checker::CheckAdjacentFaceSurfaceVertex(const Graph& graph, int node, unsigned& mask) {
  for (const int bar : QORPolyBarGraphNodeBarIterator(graph, node)) {
    const int vertex = graph.GetSurfaceVertex(node, bar);
    if (vertex < 0 || vertex > graph.GetSurfaceLayers().GetNbSurfaceVertices())
      return Report(BadSurfaceVertex, mask);
  }
  return S_OK;
}

HRESULT Checker::CheckAndFixBarGraph(Graph& graph) {
  // Bars come first, because the node types are judged by their edge bars.
  for (const int bar : QORPolyBarGraphBarIterator(graph))
    if (CheckBar(graph, bar)) graph.UpdateEdgeBar(bar, 0);
  for (const int node : QORPolyBarGraphNodeIterator(graph)) {
    const unsigned error = CheckType(graph, node);
    if (error == ShouldBeVertexNode) graph.UpdateVertexNode(node, 0);
    if (error == ShouldBeEdgeNode) graph.UpdateEdgeNode(node, 0);
  }
  Loops loops;
  unsigned mask = 0;
  // Loops that are not triangles leave the result at S_OK, so their counts are tested as well.
  return CheckBarGraph(graph, loops, mask) == S_OK && !loops.degenerate && !loops.longer ? S_OK : S_FALSE;
}
