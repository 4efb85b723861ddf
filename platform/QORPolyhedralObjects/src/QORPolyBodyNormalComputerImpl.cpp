/*
 * Computes vertex normals for a body in two passes. The first treats the mesh of each face alone
 * and fills its normal layer. With a sharpAngle of 0 or more, a second pass goes over edges and
 * body vertices, collects the surface vertices that meet there, and lets ComputeAt overwrite their
 * normals with ones blended across the faces. The first pass must come first, or it would undo the
 * blending.
 */
#include "QORPolyBodyNormalComputerImpl.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyEdgeVertexFacetNeighborhoodIterator.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyVertexArrayLayer.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"

namespace {

// A surface vertex of one face. A body point on several faces has several places, whose normals
// may differ.
struct Place {
  QORPolyFace* face;
  int vertex;
};

// Creates the layer and adds it to the mesh if there is none yet, so callers can write to the
// result without a test.
zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> GetNormals(QORIPolyMesh& mesh) {
  auto normals = mesh.GetVertexNormalLayer();
  if (!normals) {
    normals = zul::MakeShared<QORPolyVertexArrayLayer<QORMathVector>>(Poly::LayerClass::VertexNormal);
    mesh.AddLayer(normals.get());
  }
  return normals;
}

/// Normals of the surface vertices at one point of the body.
HRESULT ComputeAt(const std::vector<Place>& places, double sharpAngle) {
  // For place i, around[i] holds the weighted normals of its triangles and own[i] their sum.
  std::vector<std::vector<QORMathVector>> around(places.size());
  std::vector<QORMathVector> own(places.size());
  QORRawCollint triangles;
  for (std::size_t i = 0; i < places.size(); ++i) {
    const QORIPolyMesh* const mesh = places[i].face->GetMesh();
    if (!mesh) return E_FAIL;
    const HRESULT result = mesh->GetTriangleNeighborsOfVertex(places[i].vertex, triangles);
    if (FAILED(result)) return result;
    for (const int triangle : triangles) {
      around[i].push_back(QORPolyMeshNormalComputer::GetWeightedNormal(*mesh, triangle, places[i].vertex));
      own[i] += around[i].back();
    }
  }
  // This needs a loop of its own, as a place takes normals from the places after it as well as
  // those before.
  for (std::size_t i = 0; i < places.size(); ++i) {
    // A place starts from its own sum and adds single triangle normals from other places if they
    // are closer to that sum than sharpAngle. On a cube the faces meet at 90 degrees, so a smaller
    // limit keeps three distinct normals at a corner, while a larger one merges them. The test is
    // strict: an angle equal to the limit stays sharp.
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
    const HRESULT result = QORPolyMeshNormalComputer::ComputeVertexNormals(
        *mesh, *mesh->GetVertexPositionConstLayer(), *GetNormals(*mesh));
    if (FAILED(result)) return result;
  }
  // A failure at one edge or vertex does not stop the loops, so the others still get their
  // normals.
  HRESULT result = S_OK;
  if (sharpAngle >= 0) {
    for (QORPolyEdge* const edge : body.GetEdges())
      result = FirstFailure(result, ComputeVertexNormals(*edge, sharpAngle));
    for (QORPolyVertex* const vertex : body.GetVertices())
      result = FirstFailure(result, ComputeVertexNormals(*vertex, sharpAngle));
  }
  // S_FALSE, as from an edge without uses, is no failure for the body.
  return FAILED(result) ? result : S_OK;
}

HRESULT QORPolyBodyNormalComputerImpl::ComputeVertexNormals(QORPolyEdge& edge, double sharpAngle) {
  // The rows of the first use stand for the points of the edge. An end without a body vertex, as
  // on a closed edge, is handled here too, since the loop over body vertices would not reach it.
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
