/*
 * Regroups the triangles of a bar graph into faces and its edge bars into edges, and rewrites
 * cells and node types to match. A face spreads from a triangle across bars that are not edge
 * bars; an edge grows from a bar through both its ends. The first group that starts on an old cell
 * keeps it, and later ones get new cells. Edges are split by the adjacent faces, which the face
 * grouping writes, so group faces first when both are wanted.
 */
#include "QORPolyBodyBarGraphManifolds.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "QORPolyBodyBarGraph.h"

using Graph = QORPolyBodyBarGraph;
using BarsAt = QORPolyBarGraphNodeBarIterator;

namespace {

/// Hands out the cell of each set.
class Cells {
 public:
  // The table covers the cells present at construction, so a seed must be one of these. Cell 0
  // starts as taken, so a seed of 0 gets a new cell.
  Cells(Graph& graph, Graph::Type kind) : _graph(graph), _kind(kind), _isTaken(graph.GetMaxCellIndex() + 1) {
    _isTaken[0] = true;
  }
  int Take(int seed) {
    if (_isTaken[seed]) return _graph.AddManifoldCell(_kind, seed);
    _isTaken[seed] = true;
    return seed;
  }

 private:
  Graph& _graph;
  Graph::Type _kind;
  std::vector<bool> _isTaken;
};

/// The edge bar in which the chain goes on behind the node, or 0 where it ends.
int FindContinuation(const Graph& graph, int node, int bar) {
  if (graph.GetNodeType(node) == Graph::Vertex) return 0;
  int next = 0;
  // The chain goes on only if exactly one other edge bar meets the node.
  for (const int other : BarsAt(graph, node)) {
    if (other == bar || !graph.IsEdgeBar(other)) continue;
    if (next) return 0;
    next = other;
  }
  if (!next) return 0;
  // Seen from the node, the faces must swap sides: 3 and 4 at one bar need 4 and 3 at the next.
  const bool hasSameFaces = graph.GetAdjacentFace(node, bar) == graph.GetAdjacentFaceCW(node, next) &&
                            graph.GetAdjacentFace(node, next) == graph.GetAdjacentFaceCW(node, bar);
  const int origin = graph.GetOriginCell(graph.GetBarCell(bar));
  return hasSameFaces && origin == graph.GetOriginCell(graph.GetBarCell(next)) ? next : 0;
}

}  // namespace

HRESULT QORPolyBodyBarGraphManifolds::GroupFacetsIntoFaceSets(Graph& graph) {
  Cells cells(graph, Graph::Face);
  std::vector<bool> isVisited(2 * graph.GetMaxBarIndex() + 2);
  // Bar 7 owns slots 14 and 15, one for each end.
  const auto sideOf = [&](int node, int bar) { return 2 * bar + (node != graph.Node0(bar)); };
  std::vector<std::pair<int, int>> pending;
  graph.ForEachTriangle([&](const Graph::Triangle& seed) {
    // The three sides of a triangle are marked together, so one of them answers for all.
    if (isVisited[sideOf(seed.nodes[0], seed.bars[0])]) return;
    const int face = cells.Take(graph.GetAdjacentFace(seed.nodes[0], seed.bars[0]));
    for (pending = {{seed.nodes[0], seed.bars[0]}}; !pending.empty();) {
      const auto [start, first] = pending.back();
      pending.pop_back();
      Graph::Triangle triangle;
      // A side may be queued again before its turn comes, and there may be no triangle behind the
      // bar.
      if (isVisited[sideOf(start, first)] || !graph.GetTriangle(start, first, triangle)) continue;
      for (int i = 0; i < 3; ++i) {
        const int node = triangle.nodes[i], bar = triangle.bars[i];
        isVisited[sideOf(node, bar)] = true;
        graph.SetAdjacentFace(node, bar, face);
        if (graph.GetNodeType(node) == Graph::Face) graph.UpdateFaceNode(node, face);
        if (graph.IsEdgeBar(bar)) continue;
        graph.UpdateFaceBar(bar, face, false);
        // The neighbour runs along the bar the other way, so it is entered from the far end.
        pending.emplace_back(triangle.nodes[(i + 1) % 3], bar);
      }
    }
  });
  return S_OK;
}

HRESULT QORPolyBodyBarGraphManifolds::GroupBarsIntoEdgeSets(Graph& graph) {
  Cells cells(graph, Graph::Edge);
  std::vector<bool> isVisited(graph.GetMaxBarIndex() + 1);
  std::vector<int> chain, inner;
  for (const int seed : QORPolyBarGraphBarIterator(graph)) {
    if (isVisited[seed] || !graph.IsEdgeBar(seed)) continue;
    isVisited[seed] = true;
    chain = {seed};
    inner.clear();
    for (int node : {graph.Node0(seed), graph.Node1(seed)})
      for (int bar = seed;; node = graph.GetMate(bar, node)) {
        bar = FindContinuation(graph, node, bar);
        // The type changes at once, so later chains that reach this node stop here too.
        if (!bar && graph.GetNodeType(node) != Graph::Vertex) graph.UpdateVertexNode(node, 0);
        if (bar) inner.push_back(node);
        // A closed chain comes back to a visited bar and stops without making a vertex.
        if (!bar || isVisited[bar]) break;
        isVisited[bar] = true;
        chain.push_back(bar);
      }
    const int edge = cells.Take(graph.GetBarCell(seed));
    for (const int bar : chain) graph.UpdateEdgeBar(bar, edge);
    for (const int node : inner) graph.UpdateEdgeNode(node, edge);
  }
  // An edge node that no edge bar touches lies within a face, so it takes the face beside its
  // first fan.
  for (const int node : QORPolyBarGraphNodeIterator(graph))
    if (const int fan = graph.GetFirstFan(node);
        fan && graph.GetNodeType(node) == Graph::Edge && graph.CountEdgeBars(node) == 0)
      graph.UpdateFaceNode(node, graph.GetAdjacentFaceCW(node, fan));
  return S_OK;
}
