#include "QORPolyBodyFromTrianglesLinesBuilder.h"

#include <cmath>

#include "QORIPolyCurve.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyBodyFromDecoMeshBarsBuilder.h"

class QORPolyBodyFromTrianglesLinesBuilder::Impl {
 public:
  /// 0: positions have to be equal in single precision.
  explicit Impl(double tolerance) : tolerance(tolerance) {}

  HRESULT AddLine(const std::vector<QORMathPoint>& points, int support) {
    for (const QORMathPoint& point : points)
      if (!point.IsFinite()) return E_INVALIDARG;
    int previous = -1;
    for (const QORMathPoint& point : points) {
      const int vertex = mesh.AddVertex(point);
      if (previous >= 0) mesh.bars.push_back({previous, vertex, support});
      previous = vertex;
    }
    return S_OK;
  }

  QORPolyDecoMeshBars mesh;
  double tolerance;
};

namespace {

QORMathPoint PointAt(const float* coordinates, std::size_t i) {
  return {coordinates[3 * i], coordinates[3 * i + 1], coordinates[3 * i + 2]};
}

}  // namespace

QORPolyBodyFromTrianglesLinesBuilder::QORPolyBodyFromTrianglesLinesBuilder() = default;
QORPolyBodyFromTrianglesLinesBuilder::~QORPolyBodyFromTrianglesLinesBuilder() = default;

HRESULT QORPolyBodyFromTrianglesLinesBuilder::Init(int size) {
  _impl = std::make_unique<Impl>(0.0);
  _impl->mesh.positions.reserve(std::clamp(size, 0, 1 << 20));  // it may be anything
  return S_OK;
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::Init(float tolerance, const QORMathBox&) {
  if (!(tolerance >= 0) || std::isinf(tolerance)) return E_INVALIDARG;
  _impl = std::make_unique<Impl>(tolerance);
  return S_OK;
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::ConcatenateMesh(const float* vertices, int nbVertices,
                                                              const unsigned* triangles, int nbTriangles,
                                                              const float* normals, const float* uvs,
                                                              int face) {
  if (!_impl) return E_FAIL;
  if (nbVertices < 0 || nbTriangles < 0 || face < 1 || (nbVertices && !vertices) ||
      (nbTriangles && !triangles))
    return E_INVALIDARG;
  HRESULT result = S_OK;
  QORPolyDecoMeshBars& mesh = _impl->mesh;
  std::vector<int> vertexOf(nbVertices, -1);
  std::vector<QORPolyDecoMeshBars::Triangle> added;
  for (std::size_t t = 0; t < static_cast<std::size_t>(nbTriangles); ++t) {
    const unsigned* const corners = triangles + 3 * t;
    if (std::any_of(corners, corners + 3,
                    [&](unsigned corner) { return corner >= static_cast<unsigned>(nbVertices); })) {
      result = S_FALSE;
      continue;
    }
    for (int i = 0; i < 3; ++i) {
      if (!PointAt(vertices, corners[i]).IsFinite()) return E_INVALIDARG;
      vertexOf[corners[i]] = 0;
    }
    added.push_back(
        {{static_cast<int>(corners[0]), static_cast<int>(corners[1]), static_cast<int>(corners[2])}, face});
  }
  for (int i = 0; i < nbVertices; ++i) {
    if (vertexOf[i] < 0) continue;
    const int vertex = vertexOf[i] = mesh.AddVertex(PointAt(vertices, i));
    if (normals) mesh.SetNormal(vertex, PointAt(normals, i).ToVector());
    if (uvs) mesh.SetUV(vertex, {uvs[2 * std::size_t(i)], uvs[2 * std::size_t(i) + 1]});
  }
  for (QORPolyDecoMeshBars::Triangle& triangle : added) {
    for (int& corner : triangle.vertices) corner = vertexOf[corner];
    mesh.triangles.push_back(triangle);
  }
  return result;
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::ConcatenateMesh(const QORIPolyMesh& mesh, int face) {
  if (!_impl) return E_FAIL;
  return face < 1 ? E_INVALIDARG : _impl->mesh.Append(mesh, nullptr, face);
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::ConcatenateLineStrip(const float* points, int nbPoints,
                                                                   int support) {
  if (!_impl) return E_FAIL;
  if (nbPoints < 0 || (nbPoints && !points)) return E_INVALIDARG;
  std::vector<QORMathPoint> line;
  for (int i = 0; i < nbPoints; ++i) line.push_back(PointAt(points, i));
  return _impl->AddLine(line, support);
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::ConcatenateCurve(const QORIPolyCurve& curve, int support) {
  if (!_impl) return E_FAIL;
  std::vector<QORMathPoint> line;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    if (FAILED(curve.GetVertexPosition(vertex, line.emplace_back()))) return E_FAIL;
  if (curve.IsClosed() && !line.empty()) line.push_back(QORMathPoint(line.front()));
  return _impl->AddLine(line, support);
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::BuildPolyBody(zul::SharedPtr<QORPolyBody>& body, bool edges,
                                                            QORMapOfPtrToInt* origins) const {
  using namespace QORPolyBodyBuilderCommun;
  body.Reset();
  if (!_impl) return E_FAIL;
  QORPolyDecoMeshBars mesh = _impl->mesh;
  if (_impl->tolerance > 0)
    JoinWithin(mesh, _impl->tolerance);
  else
    mesh.points = FindFirstOfSame(mesh, {});
  const int nbLeftOut = RemoveCollapsedTriangles(mesh);
  const HRESULT result = QORPolyBodyFromDecoMeshBarsBuilder::Convert(mesh, edges, body, origins);
  return FAILED(result) ? result : nbLeftOut ? S_FALSE : S_OK;
}
