#include "QORPolyBodyNormalComputerImpl.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyEdgeVertexFacetNeighborhoodIterator.h"
#include "QORPolyVertexArrayLayer.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"

namespace {

struct Place {
  QORPolyFace* face;
  int vertex;
};

zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> GetNormals(QORIPolyMesh& mesh) {
  auto normals = mesh.GetVertexNormalLayer();
  if (!normals) {
    normals = zul::MakeShared<QORPolyVertexArrayLayer<QORMathVector>>(Poly::LayerClass::VertexNormal);
    mesh.AddLayer(normals.get());
  }
  return normals;
}

/// The triangle's normal with the angle at the vertex as its length; zero for a triangle without area.
QORMathVector GetWeightedNormal(const QORIPolyMesh& mesh, int triangle, int vertex) {
  int corners[3];
  QORMathPoint points[3];
  if (FAILED(mesh.GetTriangle(triangle, corners)) ||
      FAILED(mesh.GetTrianglePoints(triangle, points[0], points[1], points[2])))
    return {};
  const int i = corners[0] == vertex ? 0 : corners[1] == vertex ? 1 : 2;
  const QORMathVector a = points[(i + 1) % 3] - points[i], b = points[(i + 2) % 3] - points[i];
  return QORPolyComputeTriangleNormal(points[0], points[1], points[2]) * a.GetAngleTo(b);
}

/// Normals of the surface vertices at one point of the body.
HRESULT ComputeAt(const std::vector<Place>& places, double sharpAngle) {
  std::vector<std::vector<QORMathVector>> around(places.size());
  std::vector<QORMathVector> own(places.size());
  QORRawCollint triangles;
  for (std::size_t i = 0; i < places.size(); ++i) {
    const QORIPolyMesh* const mesh = places[i].face->GetMesh();
    if (!mesh) return E_FAIL;
    const HRESULT result = mesh->GetTriangleNeighborsOfVertex(places[i].vertex, triangles);
    if (FAILED(result)) return result;
    for (const int triangle : triangles) {
      around[i].push_back(GetWeightedNormal(*mesh, triangle, places[i].vertex));
      own[i] += around[i].back();
    }
  }
  for (std::size_t i = 0; i < places.size(); ++i) {
    QORMathVector sum = own[i];
    for (std::size_t j = 0; j < places.size() && sharpAngle >= 0; ++j)
      if (j != i)
        for (const QORMathVector& normal : around[j])
          if (normal.GetAngleTo(own[i]) < sharpAngle) sum += normal;
    const HRESULT result = GetNormals(*places[i].face->GetMesh())->Set(places[i].vertex, sum.Normalized());
    if (FAILED(result)) return result;
  }
  return S_OK;
}

}  // namespace

HRESULT QORPolyBodyNormalComputerImpl::ComputeVertexNormals(QORPolyBody& body, double sharpAngle) {
  for (QORPolyFace* const face : body.GetFaces()) {
    QORIPolyMesh* const mesh = face->GetMesh();
    if (!mesh) return E_FAIL;
    std::vector<QORMathVector> sums(mesh->GetMaxVertexIndex() + 1);
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      int corners[3];
      if (SUCCEEDED(mesh->GetTriangle(triangle, corners)))
        for (const int corner : corners) sums[corner] += GetWeightedNormal(*mesh, triangle, corner);
    }
    const auto normals = GetNormals(*mesh);
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
      normals->Set(vertex, sums[vertex].Normalized());
  }
  HRESULT result = S_OK;
  if (sharpAngle >= 0) {
    for (QORPolyEdge* const edge : body.GetEdges())
      result = FirstFailure(result, ComputeVertexNormals(*edge, sharpAngle));
    for (QORPolyVertex* const vertex : body.GetVertices())
      result = FirstFailure(result, ComputeVertexNormals(*vertex, sharpAngle));
  }
  return FAILED(result) ? result : S_OK;
}

HRESULT QORPolyBodyNormalComputerImpl::ComputeVertexNormals(QORPolyEdge& edge, double sharpAngle) {
  if (edge.GetUses().empty()) return S_FALSE;
  const QORIPolyCurve& curve = *edge.GetUses().front().curve;
  std::vector<Place> places;
  for (const int row : QORPolyCurveVertexIterator(curve)) {
    // The ends are body vertices, around which more faces may lie.
    if ((row == curve.GetFirstVertex() && edge.GetStartVertex()) ||
        (row == curve.GetLastVertex() && edge.GetEndVertex()))
      continue;
    places.clear();
    for (QORPolyEdgeVertexFacetNeighborhoodIterator around(&edge, row); !around.End(); ++around)
      places.push_back({around.GetFace(), around.GetSurfaceVertex()});
    const HRESULT result = ComputeAt(places, sharpAngle);
    if (FAILED(result)) return result;
  }
  return S_OK;
}

HRESULT QORPolyBodyNormalComputerImpl::ComputeVertexNormals(QORPolyVertex& vertex, double sharpAngle) {
  std::vector<Place> places;
  for (QORPolyVertexFacetNeighborhoodIterator around(&vertex); !around.End(); ++around)
    places.push_back({around.GetFace(), around.GetSurfaceVertex()});
  return ComputeAt(places, sharpAngle);
}
