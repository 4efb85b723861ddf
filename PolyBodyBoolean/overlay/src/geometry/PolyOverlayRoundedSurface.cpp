#include "PolyOverlayRoundedSurface.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyWeldPoints.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using Poly::MeshArrangement::MeshAccess;

void RoundedSurface::Add(const QORPolyOverlayFace& face, int triangle) {
  int vertices[3];
  Corners corners;
  if (FAILED(face.mesh->GetTriangle(triangle, vertices)) ||
      FAILED(face.mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2])))
    return;
  const bool isRounded =
      face.exact && std::ranges::any_of(vertices, [&](int vertex) { return face.exact->Find(vertex); });
  (isRounded ? _rounded : _exact).push_back(corners);
  if (isRounded) _boxOfRounded.AddInside(QORMathBox(corners[0], corners[1], corners[2]));
}

bool RoundedSurface::DoesCrossItself(Poly::ThreadMode mode) const {
  MeshAccess mesh;
  const auto add = [&](const Corners& corners, char origin) {
    const int first = static_cast<int>(mesh.points.size());
    mesh.points.insert(mesh.points.end(), corners.begin(), corners.end());
    mesh.corners.push_back({first, first + 1, first + 2});
    mesh.origins.push_back(origin);
  };
  for (const Corners& corners : _rounded) add(corners, MeshAccess::FirstMesh | MeshAccess::Unproven);
  for (const Corners& corners : _exact)
    if (_boxOfRounded.IsIntersecting(QORMathBox(corners[0], corners[1], corners[2]), 0))
      add(corners, MeshAccess::FirstMesh);
  const std::vector<int> welded = Poly::WeldPoints(mesh.points, mode);
  for (auto& corners : mesh.corners)
    for (int& corner : corners) corner = welded[corner];
  try {
    for (std::size_t t = 0; t < _rounded.size(); ++t) mesh.ChooseProjection(static_cast<int>(t));
    const Poly::MeshArrangement::TriangleTree tree(mesh, mode);
    return !Poly::MeshArrangement::IntersectionSearch(mesh, tree, mode).Run().empty();
  } catch (const Poly::ExceptionHR&) {  // a triangle without an area
    return true;
  }
}

}  // namespace PolyOverlay
