/*
 * Collects triangles with rounded corners and finds out whether the surface they form crosses
 * itself. The Add calls have to come first: the first check or simplification welds the points,
 * and once there are corners, Weld does nothing more. Parts and corners share an index, and the
 * points of part i begin at 3 * i. A search that finds nothing clears the unproven marks, and
 * Simplify sets them again on the triangles it changes.
 */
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

void RoundedSurface::Add(const QORPolyOverlayFace& face, int triangle, bool isTurned) {
  int vertices[3];
  QORMathPoint corners[3];
  if (FAILED(face.mesh->GetTriangle(triangle, vertices)) ||
      FAILED(face.mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2])))
    return;
  const bool isUnproven =
      face.exact && std::ranges::any_of(vertices, [&](int vertex) { return face.exact->Find(vertex); });
  const bool isCut = face.GetOriginTriangle(triangle) != triangle;
  // The address of the face is kept, so the face must outlive its use here.
  _parts.push_back({&face, triangle, isTurned, isCut, isUnproven});
  _points.insert(_points.end(), corners, corners + 3);
  // The box spans only unproven and cut triangles; Weld drops the others that do not meet it.
  if (isUnproven || isCut) _box.AddInside(QORMathBox(corners[0], corners[1], corners[2]));
}

void RoundedSurface::Weld(Poly::ThreadMode mode) {
  if (!_corners.empty()) return;
  std::size_t count = 0;
  for (std::size_t i = 0; i < _parts.size(); ++i) {
    const QORMathPoint* const corners = &_points[3 * i];
    if (!_parts[i].isUnproven && !_parts[i].isCut &&
        !_box.IsIntersecting(QORMathBox(corners[0], corners[1], corners[2]), 0))
      continue;
    // Compacting in place works because count never exceeds i. If parts 0 and 2 of three stay,
    // part 2 moves to 1 and its points from 6 to 3.
    _parts[count] = _parts[i];
    std::copy_n(corners, 3, &_points[3 * count++]);
  }
  _parts.resize(count);
  _points.resize(3 * count);
  const std::vector<int> welded = Poly::WeldPoints(_points, mode);
  for (std::size_t i = 0; i < count; ++i)
    _corners.push_back({welded[3 * i], welded[3 * i + 1], welded[3 * i + 2]});
}

bool RoundedSurface::DoesCrossItself(Poly::ThreadMode mode) {
  if (std::ranges::none_of(_parts, &Part::isUnproven)) return false;
  Weld(mode);
  MeshAccess mesh;
  mesh.points = _points;
  for (std::size_t i = 0; i < _parts.size(); ++i) {
    // Simplify sets the corners of a triangle that is gone to -1. After such a gap, numbers in the
    // mesh are no longer those of the parts.
    if (_corners[i][0] < 0) continue;
    mesh.corners.push_back(_corners[i]);
    mesh.origins.push_back(_parts[i].isUnproven ? MeshAccess::FirstMesh | MeshAccess::Unproven
                                                : MeshAccess::FirstMesh);
  }
  try {
    for (int t = 0; t < mesh.Size(); ++t)
      if (mesh.origins[t] & MeshAccess::Unproven) mesh.ChooseProjection(t);
    const Poly::MeshArrangement::TriangleTree tree(mesh, mode);
    if (!Poly::MeshArrangement::IntersectionSearch(mesh, tree, mode).Run().empty()) return true;
  } catch (const Poly::ExceptionHR&) {  // a triangle without an area
    return true;
  }
  for (Part& part : _parts) part.isUnproven = false;
  return false;
}

const RoundedSurface::Changes* RoundedSurface::FindChanges(const QORPolyOverlayFace& face) const {
  return _changes.Find(face.id);
}

}  // namespace PolyOverlay
