#include "QORPolyBodyBarGraphSnapper.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyWeldPoints.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBarGraphCollapser.h"
#include "QORPolyBodyBarGraphStitcher.h"
#include "QORTolerance.h"

using namespace Poly::Decimate;
using Snapper = QORPolyBodyBarGraphSnapper;
using GraphStitcher = QORPolyBodyBarGraphStitcher;

namespace {

using Partition = QORPolyBarGraphSpatialPartitionOper;

/// Returns the length of the borders. Where solids touch, they may have borders at the same places that run
/// against each other, which count for none.
double GetOpenLength(const Graph& graph) {
  std::vector<QORMathPoint> ends;  // two for each bar, with the triangle on the left of the way between them
  for (const int bar : Bars(graph)) {
    if (!graph.IsBoundaryBar(bar) || graph.IsWireBar(bar)) continue;
    const int a = graph.Node0(bar), b = graph.Node1(bar);
    const bool isForward = graph.GetAdjacentFace(a, bar) != 0;
    ends.push_back(graph.GetPosition(isForward ? a : b));
    ends.push_back(graph.GetPosition(isForward ? b : a));
  }
  const std::vector<int> places = Poly::WeldPoints(ends);
  std::map<std::pair<int, int>, int> sums;
  for (std::size_t i = 0; i < places.size(); i += 2)
    sums[std::minmax(places[i], places[i + 1])] += places[i] < places[i + 1] ? 1 : -1;
  double length = 0;
  for (const auto& [bar, sum] : sums) length += std::abs(sum) * ends[bar.first].DistanceTo(ends[bar.second]);
  return length;
}

int CountTriangles(const Graph& graph) {
  int count = 0;
  graph.ForEachTriangle([&](const Graph::Triangle&) { ++count; });
  return count;
}

/// Returns true if stitching has joined the far sides of a narrow sheet: closing cracks takes hardly any
/// area. All that is given near one sheet of the result counts together, since loose triangles hang together
/// there.
bool HasLostSheet(const Graph& given, const Graph& stitched, double tolerance) {
  constexpr double MostLost = 0.1;  // of the area: triangles may be as thin as the cracks
  QORMathBox box = given.GetBoundingBox();
  box.Inflate(tolerance);
  const QORPolyBaseSpatialPartitionOper grid(box, tolerance);
  std::map<Partition::CellIndex, int> cells;  // with nodes of the given graph
  Poly::DisjointSets parts;                   // of cells and of nodes of the result
  const auto forEachTriangle = [](const Graph& graph, const auto& act) {
    graph.ForEachTriangle([&](const Graph::Triangle& triangle) {
      const auto& [a, b, c] = triangle.nodes;
      const QORMathPoint p = graph.GetPosition(a);
      act(triangle.nodes, ((graph.GetPosition(b) - p) ^ (graph.GetPosition(c) - p)).Norm() / 2);
    });
  };
  std::vector<std::pair<int, double>> before, after;  // areas of triangles, each with a member of its part
  forEachTriangle(given, [&](const auto& nodes, double area) {
    int member = -1;
    for (const int node : nodes) {
      Partition::CellIndex index;
      if (!grid.GetCellFromPoint(given.GetPosition(node), index)) continue;  // no number
      const auto [cell, isNew] = cells.try_emplace(index, parts.Size());
      if (isNew) parts.Add();
      if (member >= 0) parts.Unite(member, cell->second);
      member = cell->second;
    }
    if (member >= 0) before.emplace_back(member, area);
  });
  const int first = parts.Size();
  for (int node = 0; node <= stitched.GetMaxNodeIndex(); ++node) parts.Add();
  forEachTriangle(stitched, [&](const auto& nodes, double area) {
    after.emplace_back(first + nodes[0], area);
    for (const int node : nodes) parts.Unite(first + nodes[0], first + node);
  });
  for (const int node : Nodes(stitched)) {
    Partition::CellIndex low, high, index;
    if (!grid.GetCells(stitched.GetPosition(node), tolerance, low, high)) continue;
    for (index[0] = low[0]; index[0] <= high[0]; ++index[0])
      for (index[1] = low[1]; index[1] <= high[1]; ++index[1])
        for (index[2] = low[2]; index[2] <= high[2]; ++index[2])
          if (const auto cell = cells.find(index); cell != cells.end())
            parts.Unite(first + node, cell->second);
  }
  std::vector<double> missing(parts.Size());
  for (const auto& [member, area] : before) missing[parts.Find(member)] += (1 - MostLost) * area;
  for (const auto& [member, area] : after) missing[parts.Find(member)] -= area;
  return std::ranges::any_of(missing, [](double area) { return area > 0; });
}

}  // namespace

HRESULT Snapper::Begin(Graph& graph, double tolerance, double insideTolerance) {
  if (_graph || graph.GetNbFrames() != 1) return E_FAIL;
  if (!std::isfinite(tolerance) || !std::isfinite(insideTolerance)) return E_INVALIDARG;
  _graph = &graph;
  _tolerance = std::max(tolerance, 0.0);
  _insideTolerance = std::max(insideTolerance, 0.0);
  return S_OK;
}

HRESULT Snapper::Finalize(Graph& graph, double tolerance, double insideTolerance, bool flip) {
  _flip = flip;
  const HRESULT result = Begin(graph, tolerance, insideTolerance);
  return FAILED(result) ? result : CloseBetweenFaces(-1, false);
}

HRESULT Snapper::Stitch(Graph& graph, double tolerance, double insideTolerance, bool flip, double edgeAngle,
                        bool notFullEdges) {
  _flip = flip;
  HRESULT result = Begin(graph, tolerance, insideTolerance);
  if (SUCCEEDED(result) && insideTolerance >= 0) result = SnapInsideFaces();
  return FAILED(result) ? result : CloseBetweenFaces(edgeAngle, notFullEdges);
}

HRESULT Snapper::StitchStep(Graph& graph, StepKind kind, double tolerance, bool flip) {
  if (kind == HoleByHole) {
    SnapRegistry registry;
    HRESULT result = Snapper().Initialize(graph, tolerance, tolerance, registry);
    for (int hole = 1; SUCCEEDED(result) && hole <= std::ssize(registry.holes); ++hole)
      result = Snapper().StitchHole(graph, tolerance, tolerance, registry, hole, 0);
    if (FAILED(result)) return result;
  }
  Snapper snapper;
  snapper._flip = flip;
  snapper._turnsOutwards = false;
  HRESULT result = snapper.Begin(graph, tolerance, tolerance);
  if (SUCCEEDED(result) && kind == Collapse) result = snapper.SnapInsideFaces();
  return SUCCEEDED(result) ? snapper.CloseBetweenFaces(-1, false) : result;
}

/// The tolerance may be far wider than the cracks, and then also joins what belongs apart. So the narrowest
/// width that closes the graph counts, and each wider one begins anew with the given graph.
///
/// Within a face, a thin triangle at the border looks like a crack. So the safer steps go first, and leave as
/// little border as they can to the later ones.
void Snapper::StitchInSteps(const Graph& given, double tolerance, bool flip, Graph& stitched) {
  if (tolerance <= 0) return;
  double open = GetOpenLength(stitched);
  // Closing cracks takes no triangle away, but bars that are shorter than the tolerance may have collapsed.
  int nbTriangles = CountTriangles(stitched);
  if (open == 0 && nbTriangles >= CountTriangles(given)) return;
  for (const double share : {1e-3, 1e-2, 1e-1, 1.0}) {  // Cracks that rounding has left close at the first.
    Graph graph = given;
    for (const StepKind kind : {BetweenFaces, HoleByHole, Collapse}) {
      if (FAILED(StitchStep(graph, kind, share * tolerance, flip))) break;  // The best so far stays.
      const double left = GetOpenLength(graph);
      const int nbLeft = CountTriangles(graph);
      if (std::pair(left, -nbLeft) >= std::pair(open, -nbTriangles) || (kind == Collapse && left > 0) ||
          HasLostSheet(given, graph, tolerance))
        continue;
      open = left;
      nbTriangles = nbLeft;
      stitched = graph;
      // Not before: until the walls around it are closed, a cavity looks like a solid that is inside out.
      GraphStitcher(flip).TurnOutwards(stitched);
      if (open == 0) return;
    }
  }
}

HRESULT Snapper::CloseBetweenFaces(double edgeAngle, bool notFullEdges) {
  const QORPolyBodyBarGraphStitcher stitcher(_flip, _tolerance);
  QORSetOfInt stitched;
  HRESULT result = stitcher.StitchFaceAndWireBars(*_graph);
  if (SUCCEEDED(result)) result = stitcher.SplitFacesAtEdgeBars(*_graph, {edgeAngle, false}, notFullEdges);
  if (SUCCEEDED(result)) result = stitcher.StitchManifolds(*_graph, stitched);
  // Nodes that have partners go first. Laid onto bars at once, they would also cut the far side of a triangle
  // that is thinner than the tolerance, and pinch the surface there.
  for (const bool ontoBars : {false, true}) {
    SnapRegistry registry;
    if (SUCCEEDED(result)) result = MatchBoundaryNodes(registry, ontoBars);
    if (SUCCEEDED(result)) result = ZipChains(registry, stitched);
    if (SUCCEEDED(result)) result = stitcher.StitchManifolds(*_graph, stitched);
  }
  if (FAILED(result)) return result;
  if (_turnsOutwards) stitcher.TurnOutwards(*_graph);
  return stitcher.MakeEdgeManifolds(*_graph);
}

// ---- steps ----

Snapper::Projection Snapper::ProjectNode(int node, int a, int b) const {
  const QORMathVector along = _graph->GetPosition(b) - _graph->GetPosition(a);
  const QORMathVector offset = _graph->GetPosition(node) - _graph->GetPosition(a);
  if (!(along.SquareNorm() > 0)) return {QORMathInfinite, 0};
  const double t = offset * along / along.SquareNorm();
  return {(offset - along * t).Norm(), t};
}

/// Also cuts the triangles on the bar in two. With `makeEdge`, a bar between different faces, or beside one,
/// becomes an edge bar first.
HRESULT Snapper::SplitBarAt(int bar, double t, bool makeEdge, Split& split) {
  const int a = _graph->Node0(bar), b = _graph->Node1(bar);
  if (makeEdge && !_graph->IsEdgeBar(bar) &&
      _graph->GetAdjacentFace(a, bar) != _graph->GetAdjacentFace(b, bar))
    _graph->UpdateEdgeBar(bar, 0);
  Graph::Triangle left, right;
  const bool hasLeft = _graph->GetTriangle(a, bar, left), hasRight = _graph->GetTriangle(b, bar, right);
  HRESULT result = _graph->SplitBar(bar, split.node, split.bar);
  if (!split.node) return result;
  _graph->PlaceSplitNode(bar, split.node, split.bar, t);
  const auto cut = [&](int before, const Graph::Triangle& triangle) {
    int added;
    const int face = _graph->GetAdjacentFace(triangle.nodes[2], triangle.bars[2]);
    result = FirstFailure(
        result, _graph->AddFaceBar(face, before, split.node, triangle.nodes[2], triangle.bars[2], added));
  };
  if (hasLeft) cut(bar, left);
  if (hasRight) cut(split.bar, right);
  return result;
}

/// Merges all into the first one that is left, along their bars where they have some.
HRESULT Snapper::MergeNodes(std::span<const int> nodes, int face) {
  const auto isValid = [&](int node) { return _graph->IsNodeValid(node); };
  const auto first = std::find_if(nodes.begin(), nodes.end(), isValid);
  if (first == nodes.end() || nodes.size() < 2) return S_OK;
  const QORMathPoint position = _graph->GetPosition(*first);
  for (const int node : nodes)
    if (isValid(node)) _graph->SetPosition(node, position);
  if (face) AverageSurfaceData(nodes, face);

  QORPolyBodyBarGraphCollapser collapser(*_graph, true, false);
  for (const bool alongBars : {true, false})
    for (std::size_t i = 0; i < nodes.size(); ++i)
      for (std::size_t j = i + 1; j < nodes.size() && isValid(nodes[i]); ++j) {
        if (!isValid(nodes[j]) || nodes[j] == nodes[i] || (alongBars && !_graph->FindBar(nodes[i], nodes[j])))
          continue;
        if (const HRESULT result = collapser.Collapse(nodes[i], nodes[j]); FAILED(result)) return result;
      }
  return S_OK;
}

void Snapper::AverageSurfaceData(std::span<const int> nodes, int face) {
  QORSetOfInt vertices;
  for (const int node : nodes)
    for (const int bar : BarsAt(*_graph, node))
      if (_graph->GetAdjacentFace(node, bar) == face) vertices.Insert(_graph->GetSurfaceVertex(node, bar));
  for (int l = 0; l < _graph->GetNbDataLayers(); ++l) {
    DataVector& layer = _graph->GetSurfaceLayers().GetLayer(l);
    QORMathVector sum;
    int count = 0;
    for (const int vertex : vertices)
      if (const QORMathVector* const value = layer.Get(0, vertex)) {
        sum += *value;
        ++count;
      }
    for (const int vertex : vertices)
      if (count > 0) layer.Set(0, vertex, sum / count);
  }
}

/// Its cells are as wide as the bars of the boundary are long on average. So these lie in few cells, and the
/// cells hold few of them, however far the rest of the graph reaches.
Snapper::Partition Snapper::MakePartition() const {
  double length = 0;
  int nbBars = 0;
  for (const int bar : Bars(*_graph)) {
    if (!_graph->IsBoundaryBar(bar)) continue;
    length += _graph->GetPosition(_graph->Node0(bar)).DistanceTo(_graph->GetPosition(_graph->Node1(bar)));
    ++nbBars;
  }
  const double reach = 2 * std::max(_tolerance, _insideTolerance),
               width = std::max(reach, length / std::max(nbBars, 1));
  // The margin keeps nodes that are made by rounding inside.
  QORMathBox box = _graph->GetBoundingBox();
  box.Inflate(QORGetDefaultTolerance().GetRelativeFactor() * (box.GetLow() - QORMathPoint()).Norm() + width);
  Partition partition(box, width);
  partition.SetBarGraph(*_graph);
  partition.AddNodesAndBars(Graph::AnyNode, Graph::AnyBar);
  return partition;
}

std::vector<int> Snapper::GetFaces(int node) const {
  std::vector<int> faces;
  for (const int bar : BarsAt(*_graph, node))
    if (const int face = _graph->GetAdjacentFace(node, bar)) faces.push_back(face);
  std::sort(faces.begin(), faces.end());
  faces.erase(std::unique(faces.begin(), faces.end()), faces.end());
  return faces;
}
