/*
 * Cuts the triangles of a body's faces into grids of smaller ones. After the growth check, the
 * faces are read with their meshes, refined one by one, and built into the result. In each face
 * the polylines are cut before the triangles and through the same grid, so that both share the new
 * vertices.
 */
#include "QORPolyBodySubdivisionOper.h"

#include <algorithm>

#include "PolyRemeshingLooseFaces.h"
#include "PolyRemeshingTriangleGrid.h"
#include "QORPolyBodyQueries.h"

using namespace Poly::Remeshing;

namespace {

HRESULT Subdivide(MeshWithBoundaries& face, int nbSegments) {
  QORPolyMeshImpl& mesh = *face.mesh;
  const auto texture = mesh.GetVertexTextureCoordLayer();
  HRESULT result = S_OK;
  TriangleGrid grid(mesh, nbSegments, [&](int a, int b, double t) {
    int vertex = 0;
    result =
        FirstFailure(result, mesh.AddVertex(PositionOf(mesh, a) * (1 - t) + PositionOf(mesh, b) * t, vertex));
    if (QORMathPoint2D p, q; texture && SUCCEEDED(texture->Get(a, p)) && SUCCEEDED(texture->Get(b, q)))
      texture->Set(vertex, p + (q - p) * t);
    return vertex;
  });

  for (MeshWithBoundaries::Polyline& polyline : face.polylines) {
    MeshWithBoundaries::Polyline finer{polyline.front()};
    for (std::size_t k = 1; k < polyline.size(); ++k) {
      // A bar that is already cut is left as it is, so CutBars later finds these vertices and
      // makes no second set.
      grid.CutBar(polyline[k - 1], polyline[k]);
      for (int i = 1; i <= nbSegments; ++i)
        finer.push_back(grid.GetBarVertex(polyline[k - 1], polyline[k], i));
    }
    polyline = std::move(finer);
  }
  for (const int triangle : ListTriangles(mesh)) {
    grid.CutBars(triangle);
    // A vertex that could not be added has no usable number, so no triangle may be built on it.
    if (FAILED(result)) return result;
    result = FirstFailure(grid.CutTriangle(triangle, TriangleGrid::AlongLastSide), result);
  }
  RenewNormals(mesh);
  return result;
}

}  // namespace

HRESULT QORPolyBodySubdivisionOper::Run() {
  ForgetResult();
  if (!_body) return S_FALSE;
  if (const HRESULT result = CheckGrowth(Poly::GetNbFacets(*_body), _level); FAILED(result)) return result;
  LooseFaces loose;
  LooseFaces::Faces faces;
  if (!loose.Read(*_body, faces)) return S_FALSE;
  // Negative levels count as 0. Level 3 gives 8 segments to a bar and 64 triangles for each old
  // one.
  for (MeshWithBoundaries& face : faces)
    if (const HRESULT result = Subdivide(face, 1 << std::max(_level, 0)); FAILED(result)) return result;
  _result = loose.Build(faces, &_origins);
  return _result ? S_OK : S_FALSE;
}
