/*
 * Merges neighbouring faces of a bar graph by dissolving the edges that a query lets go. With an
 * angle of 0 or more, SharpEdgesQuery wraps the caller's query and holds back sharp edges too.
 * Growth then goes through the edge bars and floods from each one, across mergeable bars, into a
 * new face cell. After a flood, it converts the bars and nodes that now lie inside the face and
 * merges their surface data.
 */
#include "QORPolyBodyBarGraphFaceMerger.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyDecimateGraph.h"
#include "PolySmallVector.h"

using namespace Poly::Decimate;

namespace {

// Edge cell 0 gets a yes as well, which covers the bars without an edge cell, so the bar test can
// say no.
class AllEdgesQuery final : public QORPolyBodyBarGraphEdgeQuery {
  bool IsEdgeCellMergeable(unsigned) const override { return true; }
  bool IsBarMergeable(unsigned) const override { return false; }
};

/// Holds back the edges that have a sharp bar. Bars between faces that have no edge are held back one by one.
class SharpEdgesQuery final : public QORPolyBodyBarGraphEdgeQuery {
 public:
  SharpEdgesQuery(const Graph& graph, const QORPolyBodyBarGraphEdgeQuery& query, double angle)
      : _graph(graph), _query(query) {
    // Sharpness is settled before any merging, because the faces on both sides of a bar, which
    // IsSharp compares, change while Growth runs.
    for (const int bar : Bars(graph))
      if (graph.IsEdgeBar(bar) && IsSharp(graph, bar, angle))
        graph.GetBarCell(bar) ? _sharpCells.Insert(graph.GetBarCell(bar)) : _sharpBars.Insert(bar);
  }
  bool IsEdgeCellMergeable(unsigned edge) const override {
    // Edge 0 stands for bars without an edge cell. They are left to IsBarMergeable, or one answer
    // would free all of them, sharp ones included.
    return edge && !_sharpCells.Contains(edge) && _query.IsEdgeCellMergeable(edge);
  }
  bool IsBarMergeable(unsigned bar) const override {
    return _graph.GetBarCell(bar) == 0 && !_sharpBars.Contains(bar) && _query.IsEdgeCellMergeable(0);
  }

 private:
  static bool IsSharp(const Graph& graph, int bar, double angle) {
    // With a triangle on one side only, there is no angle to measure.
    if (graph.IsBoundaryBar(bar)) return false;
    const int a = graph.Node0(bar), b = graph.Node1(bar);
    const auto hasSeam = [&](int node) {
      return !graph.GetSurfaceLayers().HaveEqualData(graph.GetSurfaceVertex(node, bar),
                                                     graph.GetSurfaceVertexCW(node, bar),
                                                     DataVector::TextureCoordinates);
    };
    const bool partsFaces = graph.GetAdjacentFace(a, bar) != graph.GetAdjacentFace(b, bar);
    // A texture seam counts only between two different faces, and then a seam at one end is
    // enough. An angle equal to the limit is sharp.
    return (partsFaces && (hasSeam(a) || hasSeam(b))) || GetDihedralAngle(graph, bar) >= angle;
  }

  const Graph& _graph;
  const QORPolyBodyBarGraphEdgeQuery& _query;
  QORSetOfInt _sharpCells, _sharpBars;
};

/// Grows one face after the other, each from an edge bar that may go.
class Growth {
 public:
  Growth(Graph& graph, const QORPolyBodyBarGraphEdgeQuery& query)
      : _graph(graph), _query(query), _firstNewFace(graph.GetMaxCellIndex() + 1) {}

  void Run() {
    for (const int bar : Bars(_graph))
      if (_graph.IsEdgeBar(bar) && IsMergeable(bar)) Grow(bar);
  }

 private:
  bool IsMergeable(int bar) const {
    return _query.IsEdgeCellMergeable(_graph.GetBarCell(bar)) || _query.IsBarMergeable(bar);
  }

  void Grow(int seed) {
    int node = _graph.Node0(seed);
    // A boundary bar has a face on one side only, so the other end is tried if the first has none.
    if (!_graph.GetAdjacentFace(node, seed)) node = _graph.Node1(seed);
    const int seedFace = _graph.GetAdjacentFace(node, seed);
    if (!seedFace || seedFace >= _firstNewFace) return;
    _face = _graph.AddManifoldCell(Graph::Face, seedFace);
    // The order matters: all sides must have their new face before the bars are compared, and the
    // bars must be converted before Reassign asks which of them are edge bars.
    Flood(node, seed);
    // An edge that was held back is dissolved too if the flood went round its end and reached both
    // sides, since it no longer parts two faces.
    for (const int bar : _bars)
      if (!_graph.IsEdgeBar(bar) || IsMergeable(bar) ||
          _graph.GetAdjacentFace(_graph.Node0(bar), bar) == _graph.GetAdjacentFace(_graph.Node1(bar), bar))
        _graph.UpdateFaceBar(bar, _face, false);
    for (const int inside : _nodes) Reassign(inside);
    if (Graph::CellObserver* const observer = _graph.GetCellObserver())
      observer->ReactToMergeCells(_graph, _face, _mergedFaces);
  }

  void Flood(int start, int seed) {
    _nodes.RemoveAll();
    _bars.RemoveAll();
    _mergedFaces.RemoveAll();
    // An explicit stack, as recursion could run too deep on a face with many triangles.
    for (std::vector<std::pair<int, int>> pending{{start, seed}}; !pending.empty();) {
      const auto [node, bar] = pending.back();
      pending.pop_back();
      Graph::Triangle triangle;
      // A triangle can be pushed from several sides; the second test drops it once it has been
      // taken.
      if (!_graph.GetTriangle(node, bar, triangle) || _graph.GetAdjacentFace(node, bar) >= _firstNewFace)
        continue;
      _mergedFaces.Insert(_graph.GetAdjacentFace(node, bar));
      for (int i = 0; i < 3; ++i) {
        const int side = triangle.bars[i];
        _graph.SetAdjacentFace(triangle.nodes[i], side, _face);
        _nodes.Insert(triangle.nodes[i]);
        _bars.Insert(side);
        // Seen from its other end, the bar has the neighbouring triangle beside it, so that is
        // where the flood goes on.
        if (!_graph.IsEdgeBar(side) || IsMergeable(side))
          pending.emplace_back(triangle.nodes[(i + 1) % 3], side);
      }
    }
  }

  void Reassign(int node) {
    if (_graph.GetNodeType(node) == Graph::Face) return _graph.UpdateFaceNode(node, _face);
    Poly::SmallVector<int, 16> corners;
    bool isInside = true;
    for (const int bar : BarsAt(_graph, node)) {
      const int face = _graph.GetAdjacentFace(node, bar);
      if (face == _face) corners.push_back(bar);
      // A face of 0 means that there is no triangle on that side, which does not count as another
      // face.
      isInside = isInside && !_graph.IsEdgeBar(bar) && (!face || face == _face);
    }
    if (isInside) _graph.UpdateFaceNode(node, _face);
    if (_graph.GetNbDataLayers() > 0) MergeData(node, {corners.data(), corners.size()});
  }

  /// The corners get one surface vertex for each different texture coordinate, all with the same normal and
  /// the first values of the other layers.
  void MergeData(int node, std::span<const int> corners) {
    QORPolyBodyBarGraphSurfaceLayers& layers = _graph.GetSurfaceLayers();
    Poly::SmallVector<int, 8> before, after;
    for (const int bar : corners) {
      const int old = _graph.GetSurfaceVertex(node, bar);
      // Each old vertex is kept once, so one shared by many corners gets no extra weight in the
      // sum below: corners with 5, 5 and 7 give 5 and 7.
      before.AppendIfNew(old);
      const int* const same = std::find_if(after.begin(), after.end(), [&](int vertex) {
        return layers.HaveEqualData(vertex, old, DataVector::TextureCoordinates);
      });
      const int vertex = same != after.end() ? *same : layers.AddSurfaceVertex();
      after.AppendIfNew(vertex);
      layers.Interpolate(vertex, vertex, old, 0);
      _graph.SetSurfaceVertex(node, bar, vertex);
    }
    for (int l = 0; l < layers.GetNbLayers(); ++l) {
      DataVector& layer = layers.GetLayer(l);
      if (layer.type == DataVector::TextureCoordinates) continue;
      // Results go to the new vertices, so the old values can still be read. Normals (1,0,0) and
      // (0,1,0) become about (0.71,0.71,0). In other layers the count lets only the first value
      // found into the sum. If no old vertex has a value, nothing is set.
      QORMathVector sum;
      int count = 0;
      for (const int old : before)
        if (const QORMathVector* const value = layer.Get(0, old);
            value && (count++ == 0 || layer.type == DataVector::Normals))
          sum += *value;
      for (const int vertex : after)
        if (count > 0) layer.Set(0, vertex, layer.type == DataVector::Normals ? sum.Normalized() : sum);
    }
  }

  Graph& _graph;
  const QORPolyBodyBarGraphEdgeQuery& _query;
  const int _firstNewFace;  ///< triangles of this cell and later ones are taken

  // The face that grows.
  int _face = 0;
  QORSetOfInt _nodes, _bars, _mergedFaces;
};

}  // namespace

HRESULT QORPolyBodyBarGraphFaceMerger::MergeFaces(Graph& graph, double angle) {
  return MergeFaces(graph, AllEdgesQuery(), angle);
}

HRESULT QORPolyBodyBarGraphFaceMerger::MergeFaces(Graph& graph, const QORPolyBodyBarGraphEdgeQuery& query,
                                                  double angle) {
  // A graph with any other number of frames is left as it is, and S_FALSE says so.
  if (graph.GetNbFrames() != 1) return S_FALSE;
  // A negative angle switches the sharpness test off. The temporary query lives until the end of
  // its statement, so the reference that Growth keeps is valid throughout Run.
  if (angle >= 0)
    Growth(graph, SharpEdgesQuery(graph, query, angle)).Run();
  else
    Growth(graph, query).Run();
  return S_OK;
}
