#include "QORPolyBodyBarGraph.h"

#include <algorithm>
#include <array>

#include "JoinedMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyFaceIteratorImpl.h"
#include "TransformNormals.h"

using SurfaceLayers = QORPolyBodyBarGraphSurfaceLayers;

int SurfaceLayers::GetSurfaceVertex(int node) const {
  const auto found = _vertexOfNode.find(node);
  return found == _vertexOfNode.end() ? 0 : found->second;
}

void SurfaceLayers::SetSurfaceVertex(int node, int vertex) {
  _vertexOfNode[node] = vertex;
  if (vertex <= _nbVertices) return;
  _nbVertices = vertex;
  for (const auto& layer : _layers) layer->values.resize(_nbVertices);
}

HRESULT SurfaceLayers::AddVertexDataCoordLayer(int type, const std::string& name, int frame) {
  for (const auto& layer : _layers)
    if (layer->type == type && layer->name == name && layer->frame == frame) return S_FALSE;
  _layers.emplace_back(new DataVector{type, name, frame, std::vector<QORMathVector>(_nbVertices)});
  return S_OK;
}

SurfaceLayers::DataVector* SurfaceLayers::FindLayer(int type, const std::string& name, int frame) {
  for (const auto& layer : _layers)
    if (layer->type == type && layer->frame == frame && (name.empty() || layer->name == name))
      return layer.get();
  return nullptr;
}

HRESULT QORPolyBodyBarGraph::GetNodePosition(int frame, int node, QORMathPoint& position) const {
  if (frame < 0 || frame >= GetNbFrames() || node < 1 || node > static_cast<int>(_positions[frame].size()))
    return E_FAIL;
  position = _positions[frame][node - 1];
  return S_OK;
}

HRESULT QORPolyBodyBarGraph::SetNodePosition(int frame, int node, const QORMathPoint& position) {
  if (frame < 0 || frame >= GetNbFrames() || !IsNodeValid(node) || !position.IsFinite()) return E_INVALIDARG;
  if (node > static_cast<int>(_positions[frame].size())) _positions[frame].resize(node);
  _positions[frame][node - 1] = position;
  return S_OK;
}

bool QORPolyBodyBarGraph::GetAdjacentFace(int node, int bar, int& face) const {
  int node1, node2;
  face = 0;
  if (FAILED(GetBar(bar, node1, node2)) || (node != node1 && node != node2)) return false;
  const std::size_t side = 2 * (bar - 1) + (node == node2);
  face = side < _faces.size() ? _faces[side] : 0;
  return face != 0;
}

SurfaceLayers* QORPolyBodyBarGraph::GetSurfaceLayers(int face) const {
  return face >= 1 && face <= GetNbFaces() ? _surfaceLayers[face - 1].get() : nullptr;
}

namespace {

/// One side of a triangle, from corner `side` to the next.
struct TriangleSide {
  int low, high;  ///< its nodes
  bool runsUp;    ///< from the low one to the high one
  int face, triangle, side;
};

}  // namespace

HRESULT QORPolyBodyBarGraph::AddBody(const QORPolyBody& body, const QORMathTransformation* transformation) {
  JoinedMesh joined;
  if (const HRESULT result = joined.Build(body); FAILED(result)) return result;
  const int firstNode = GetNbNodes();
  for (const QORMathPoint& point : joined.points) {
    int node;
    AddNode(node);
    for (int frame = 0; frame < GetNbFrames(); ++frame)
      SetNodePosition(frame, node, transformation ? *transformation * point : point);
  }

  // The triangles on nodes, and what their faces know of each vertex.
  const bool mirrored = transformation && transformation->IsReflection();
  const TransformNormals moveNormal(transformation ? *transformation : QORMathTransformation());
  std::vector<std::array<int, 3>> triangles;
  std::vector<TriangleSide> sides;
  for (QORPolyFaceIteratorImpl faces(&body); !faces.End(); ++faces) {
    const QORIPolyMesh& mesh = *faces.GetFace()->GetMesh();
    const QORRawCollint& points = joined.GetPoints(*faces.GetFace());
    SurfaceLayers& layers = *_surfaceLayers.emplace_back(new SurfaceLayers);
    const bool turned = (faces.GetFaceOrientation() < 0) != mirrored;
    for (const int number : QORIPolyMeshTriangleIterator(mesh)) {
      std::array<int, 3> corners;
      mesh.GetTriangle(number, corners.data());
      for (int& corner : corners) {
        const int node = firstNode + points[corner];
        if (!layers.GetSurfaceVertex(node)) layers.SetSurfaceVertex(node, corner);
        corner = node;
      }
      if (turned) std::swap(corners[1], corners[2]);
      if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
      for (int i = 0; i < 3; ++i) {
        const int a = corners[i], b = corners[(i + 1) % 3];
        sides.push_back(
            {std::min(a, b), std::max(a, b), a < b, GetNbFaces(), static_cast<int>(triangles.size()), i});
      }
      triangles.push_back(corners);
    }
    if (const auto normals = mesh.GetVertexNormalLayer())
      for (int frame = 0; frame < GetNbFrames(); ++frame) {
        layers.AddVertexDataCoordLayer(SurfaceLayers::Normals, "", frame);
        auto& values = layers.FindLayer(SurfaceLayers::Normals, "", frame)->values;
        for (std::size_t i = 0; i < values.size(); ++i)
          if (SUCCEEDED(normals->Get(static_cast<int>(i) + 1, values[i]))) values[i] = moveNormal(values[i]);
      }
  }

  // A bar for each two sides that run against each other, those of one face first, and for each that is left.
  std::sort(sides.begin(), sides.end(), [](const TriangleSide& a, const TriangleSide& b) {
    return std::tie(a.low, a.high, a.triangle) < std::tie(b.low, b.high, b.triangle);
  });
  std::vector<std::array<int, 3>> barOfSide(triangles.size());
  const auto addBar = [&](const TriangleSide* up, const TriangleSide* down) {
    int bar;
    const TriangleSide& any = up ? *up : *down;
    AddBar(any.low, any.high, bar);
    _faces.resize(2 * GetNbBars());
    for (const TriangleSide* const side : {up, down}) {
      if (!side) continue;
      _faces[2 * (bar - 1) + !side->runsUp] = side->face;
      barOfSide[side->triangle][side->side] = bar;
    }
  };
  std::vector<const TriangleSide*> ups, downs;
  for (auto side = sides.begin(); side != sides.end();) {
    ups.clear(), downs.clear();
    const auto first = side;
    for (; side != sides.end() && side->low == first->low && side->high == first->high; ++side)
      (side->runsUp ? ups : downs).push_back(&*side);
    for (const bool sameFace : {true, false})
      for (const TriangleSide*& up : ups) {
        if (!up) continue;
        const auto down = std::find_if(downs.begin(), downs.end(), [&](const TriangleSide* candidate) {
          return candidate && (!sameFace || candidate->face == up->face);
        });
        if (down == downs.end()) continue;
        addBar(up, *down);
        up = *down = nullptr;
      }
    for (const TriangleSide* const up : ups)
      if (up) addBar(up, nullptr);
    for (const TriangleSide* const down : downs)
      if (down) addBar(nullptr, down);
  }
  HRESULT result = S_OK;
  for (std::size_t t = 0; t < triangles.size(); ++t)
    for (int i = 0; i < 3; ++i)
      result = FirstFailure(result,
                            LinkBars(barOfSide[t][i], triangles[t][(i + 1) % 3], barOfSide[t][(i + 1) % 3]));
  return FAILED(result) ? result : S_OK;
}
