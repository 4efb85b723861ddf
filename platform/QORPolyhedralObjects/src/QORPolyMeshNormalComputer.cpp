/*
 * Computes vertex normals by adding up the normals of the triangles around a vertex, each
 * multiplied by the triangle's angle there, and normalizing the sum. The mesh-wide way walks the
 * triangles once, spreads each normal over its three corners and then fills a normal layer. The
 * other way asks the mesh for the neighbors of a single vertex and writes to no layer.
 */
#include "QORPolyMeshNormalComputer.h"

#include <vector>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyComputeTriangleNormal.h"

namespace {

// The remainder by 3 wraps round to the other two corners: for corner 2 they are 0 and 1.
double GetAngleAt(const QORMathPoint points[3], int corner) {
  return (points[(corner + 1) % 3] - points[corner]).GetAngleTo(points[(corner + 2) % 3] - points[corner]);
}

}  // namespace

// S_FALSE means that the mesh has no normal layer to fill.
HRESULT QORPolyMeshNormalComputer::ComputeVertexNormals(QORIPolyMesh& mesh, bool flag) {
  const auto normals = mesh.GetVertexNormalLayer();
  return normals ? ComputeVertexNormals(mesh, *mesh.GetVertexPositionConstLayer(), *normals, flag) : S_FALSE;
}

HRESULT QORPolyMeshNormalComputer::ComputeVertexNormals(
    const QORIPolyMesh& mesh, const QORIPolySurfaceVertexPositionConstLayer& positions,
    QORIPolySurfaceVertexNormalLayer& normals, bool) {
  // Vertex numbers serve directly as subscripts, so the highest one needs an entry too.
  std::vector<QORMathVector> sums(mesh.GetMaxVertexIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    int corners[3];
    QORMathPoint points[3];
    HRESULT result = mesh.GetTriangle(triangle, corners);
    for (int i = 0; i < 3 && SUCCEEDED(result); ++i) result = positions.Get(corners[i], points[i]);
    // No normal has been written yet, so a triangle that can't be read leaves the layer as it was.
    if (FAILED(result)) return result;
    const QORMathVector normal = QORPolyComputeTriangleNormal(points[0], points[1], points[2]);
    for (int i = 0; i < 3; ++i) sums[corners[i]] += normal * GetAngleAt(points, i);
  }
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
    if (const HRESULT result = normals.Set(vertex, sums[vertex].Normalized()); FAILED(result)) return result;
  return S_OK;
}

HRESULT QORPolyMeshNormalComputer::ComputeVertexNormal(const QORIPolyMesh& mesh, int vertex,
                                                       QORMathVector& normal) {
  QORRawCollint triangles;
  if (const HRESULT result = mesh.GetTriangleNeighborsOfVertex(vertex, triangles); FAILED(result))
    return result;
  QORMathVector sum;
  for (const int triangle : triangles) sum += GetWeightedNormal(mesh, triangle, vertex);
  normal = sum.Normalized();
  return S_OK;
}

QORMathVector QORPolyMeshNormalComputer::GetWeightedNormal(const QORIPolyMesh& mesh, int triangle,
                                                           int vertex) {
  int corners[3];
  QORMathPoint points[3];
  // Here an unreadable triangle adds nothing to the sum, while the mesh-wide pass stops with the
  // error.
  if (FAILED(mesh.GetTriangle(triangle, corners)) ||
      FAILED(mesh.GetTrianglePoints(triangle, points[0], points[1], points[2])))
    return {};
  // The triangle must contain the vertex, since whatever is not at corner 0 or 1 is taken to be at
  // corner 2.
  const int corner = corners[0] == vertex ? 0 : corners[1] == vertex ? 1 : 2;
  return QORPolyComputeTriangleNormal(points[0], points[1], points[2]) * GetAngleAt(points, corner);
}
