/*
 * Stores bodies as nodes joined by bars, with a face on either side of a bar and layers of vertex
 * data for each face. AddBody leaves the work to a Builder, which appends the points as nodes,
 * collects the sides of the triangles face by face, pairs them into bars and at last links the
 * bars at the triangle corners. Each step needs the results of the one before. Nodes, bars and
 * faces count from 1, and 0 stands for no face.
 */
#include "QORPolyBodyBarGraph.h"

#include <algorithm>
#include <array>
#include <utility>

#include "JoinedMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyFaceIteratorImpl.h"
#include "TransformNormals.h"

using namespace Poly::Bodies;

using SurfaceLayers = QORPolyBodyBarGraphSurfaceLayers;

HRESULT QORPolyBodyBarGraph::GetNodePosition(int frame, int node, QORMathPoint& position) const {
  if (frame < 0 || frame >= GetNbFrames() || node < 1 || node > static_cast<int>(_positions[frame].size()))
    return E_FAIL;
  position = _positions[frame][node - 1];
  return S_OK;
}

HRESULT QORPolyBodyBarGraph::SetNodePosition(int frame, int node, const QORMathPoint& position) {
  if (frame < 0 || frame >= GetNbFrames() || !IsNodeValid(node) || !position.IsFinite()) return E_INVALIDARG;
  // A frame's list grows only when a position is set, so its length may differ from the number of
  // nodes. Nodes skipped on the way get a default point.
  if (node > static_cast<int>(_positions[frame].size())) _positions[frame].resize(node);
  _positions[frame][node - 1] = position;
  return S_OK;
}

bool QORPolyBodyBarGraph::GetAdjacentFace(int node, int bar, int& face) const {
  int node1, node2;
  face = 0;
  if (FAILED(GetBar(bar, node1, node2)) || (node != node1 && node != node2)) return false;
  // Each bar has two entries, the first for its first node and the second for the other. Bar 3
  // uses entries 4 and 5.
  const std::size_t side = 2 * (bar - 1) + (node == node2);
  // The list may be shorter than the bars demand; a side behind its end has no face.
  face = side < _faces.size() ? _faces[side] : 0;
  return face != 0;
}

void QORPolyBodyBarGraph::CopySide(int node, int bar, int toNode, int toBar) {
  int face;
  GetAdjacentFace(node, bar, face);
  _faces.resize(2 * GetMaxBarIndex());
  _faces[2 * (toBar - 1) + (toNode == Node1(toBar))] = face;
}

SurfaceLayers* QORPolyBodyBarGraph::GetSurfaceLayers(int face) const {
  return face >= 1 && face <= GetNbFaces() ? _surfaceLayers[face - 1].get() : nullptr;
}

/// Adds one body: its points, then the triangles face by face, then the bars between them.
class QORPolyBodyBarGraph::Builder {
 public:
  Builder(QORPolyBodyBarGraph& graph, const QORMathTransformation* transformation)
      : _graph(graph),
        _transformation(transformation ? *transformation : QORMathTransformation()),
        _firstNode(graph.GetMaxNodeIndex()) {}

  HRESULT Run(const QORPolyBody& body) {
    JoinedMesh joined;
    if (const HRESULT result = joined.Build(body); FAILED(result)) return result;
    // Moves and tests all points before the first node is added, so a point that is not finite
    // leaves the graph as it was.
    for (QORMathPoint& point : joined.points)
      if (point = _transformation * point; !point.IsFinite()) return E_INVALIDARG;
    for (const QORMathPoint& point : joined.points) {
      int node;
      _graph.AddNode(node);
      for (int frame = 0; frame < _graph.GetNbFrames(); ++frame) _graph.SetNodePosition(frame, node, point);
    }
    for (QORPolyFaceIteratorImpl faces(&body); !faces.End(); ++faces) {
      const QORPolyFace& face = *faces.GetFace();
      // The layers must be added before the triangles, because AddTriangles takes the current
      // number of faces as the number of this face.
      SurfaceLayers& layers = *_graph._surfaceLayers.emplace_back(new SurfaceLayers);
      AddTriangles(*face.GetMesh(), joined.GetPoints(face),
                   (faces.GetFaceOrientation() < 0) != _transformation.IsReflection(), layers);
      // Comes after AddTriangles, which sets the number of surface vertices; before that the new
      // layers would have no values to fill.
      AddNormals(*face.GetMesh(), layers);
    }
    AddBars();
    return LinkFans();
  }

 private:
  struct Triangle {
    std::array<int, 3> nodes, bars;  ///< bar i from node i to the next
  };
  /// One side of a triangle, from corner `side` to the next.
  struct Side {
    int low, high;  ///< its nodes
    bool runsUp;    ///< from the low one to the high one
    int face, triangle, side;
  };

  void AddTriangles(const QORIPolyMesh& mesh, const QORRawCollint& points, bool isTurned,
                    SurfaceLayers& layers) {
    for (const int number : QORIPolyMeshTriangleIterator(mesh)) {
      std::array<int, 3> corners;
      mesh.GetTriangle(number, corners.data());
      for (int& corner : corners) {
        // Relies on AddNode giving the joined points consecutive numbers behind _firstNode. If the
        // graph had 8 nodes, point 1 is node 9.
        const int node = _firstNode + points[corner];
        // Several surface vertices may share one node after joining; the first one found is kept.
        if (!layers.GetSurfaceVertex(node)) layers.SetSurfaceVertex(node, corner);
        corner = node;
      }
      // A reversed face and a reflection each turn the triangle round, so the two together cancel
      // out.
      if (isTurned) std::swap(corners[1], corners[2]);
      // Joining can bring two corners onto one node. Such a triangle would need a bar from a node
      // to itself.
      if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
      for (int i = 0; i < 3; ++i) {
        const int a = corners[i], b = corners[(i + 1) % 3];
        _sides.push_back({std::min(a, b), std::max(a, b), a < b, _graph.GetNbFaces(),
                          static_cast<int>(_triangles.size()), i});
      }
      _triangles.push_back({corners, {}});
    }
  }

  void AddNormals(const QORIPolyMesh& mesh, SurfaceLayers& layers) const {
    const auto normals = mesh.GetVertexNormalLayer();
    const TransformNormals moveNormal(_transformation);
    for (int frame = 0; normals && frame < _graph.GetNbFrames(); ++frame) {
      layers.AddVertexDataCoordLayer(SurfaceLayers::Normals, "", frame);
      auto& values = layers.FindLayer(SurfaceLayers::Normals, "", frame)->values;
      for (std::size_t i = 0; i < values.size(); ++i)
        if (SUCCEEDED(normals->Get(static_cast<int>(i) + 1, values[i]))) values[i] = moveNormal(values[i]);
    }
  }

  void AddBars() {
    // Brings all sides between the same two nodes together. The triangle number as last key makes
    // the order, and so the pairing, repeatable.
    std::ranges::sort(_sides, {},
                      [](const Side& side) { return std::tuple(side.low, side.high, side.triangle); });
    std::vector<const Side*> ups, downs;
    for (auto side = _sides.begin(); side != _sides.end();) {
      ups.clear(), downs.clear();
      for (const auto first = side;
           side != _sides.end() && side->low == first->low && side->high == first->high; ++side)
        (side->runsUp ? ups : downs).push_back(&*side);
      PairSides(ups, downs);
    }
  }

  /// Between two nodes: a bar for each two sides that run against each other, those of one face first, and
  /// for each that is left.
  void PairSides(std::vector<const Side*>& ups, std::vector<const Side*>& downs) {
    // With ups of faces 1 and 2 and downs of faces 2 and 1, a single pass would join face 1 to
    // face 2. The first pass pairs each face with itself instead. Used sides are set to null so
    // that later searches skip them.
    for (const bool sameFace : {true, false})
      for (const Side*& up : ups) {
        if (!up) continue;
        const auto down = std::ranges::find_if(
            downs, [&](const Side* side) { return side && (!sameFace || side->face == up->face); });
        if (down != downs.end()) AddBar(std::exchange(up, nullptr), std::exchange(*down, nullptr));
      }
    for (const Side* const up : ups)
      if (up) AddBar(up, nullptr);
    for (const Side* const down : downs)
      if (down) AddBar(nullptr, down);
  }

  void AddBar(const Side* up, const Side* down) {
    int bar;
    const Side& any = up ? *up : *down;
    _graph.AddBar(any.low, any.high, bar);
    _graph._faces.resize(2 * _graph.GetMaxBarIndex());
    for (const Side* const side : {up, down}) {
      if (!side) continue;
      // A side that runs up goes into the first entry, one that runs down into the second. An
      // absent side leaves its entry at 0.
      _graph._faces[2 * (bar - 1) + !side->runsUp] = side->face;
      _triangles[side->triangle].bars[side->side] = bar;
    }
  }

  // Joins the bar that enters a corner to the one that leaves it. For i = 2 these are bars 2 and 0
  // at node 0. AddBars must have given each side its bar by then.
  HRESULT LinkFans() {
    for (const auto& [nodes, bars] : _triangles)
      for (int i = 0; i < 3; ++i)
        if (const HRESULT result = _graph.LinkBars(bars[i], nodes[(i + 1) % 3], bars[(i + 1) % 3]);
            FAILED(result))
          return result;
    return S_OK;
  }

  QORPolyBodyBarGraph& _graph;
  const QORMathTransformation _transformation;
  const int _firstNode;  ///< the body's points come behind it
  std::vector<Triangle> _triangles;
  std::vector<Side> _sides;
};

HRESULT QORPolyBodyBarGraph::AddBody(const QORPolyBody& body, const QORMathTransformation* transformation) {
  return Builder(*this, transformation).Run(body);
}
