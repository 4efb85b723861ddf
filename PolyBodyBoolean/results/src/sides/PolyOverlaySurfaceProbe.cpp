/*
 * Gathers triangles and answers for a point whether the surface comes within a distance of it and
 * how often the surface goes around it. The box tree and the line depths are made from the
 * triangles on the first query that needs them and are then kept, so the triangles have to be
 * added before the first query. `GetDepth` asks `IsNear` first and counts crossings only for
 * points that are clear of the surface.
 */
#include "PolyOverlaySurfaceProbe.h"

#include <algorithm>
#include <cmath>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

void SurfaceProbe::Add(const QORPolyOverlayFace* face, int triangle, bool isReversed) {
  auto& [a, b, c] = _triangles.emplace_back();
  face->mesh->GetTrianglePoints(triangle, a, b, c);
  // Swapping two corners turns the normal of the triangle around.
  if (isReversed) std::swap(b, c);
}

void SurfaceProbe::Add(const QORPolyOverlayOperand* operand) {
  for (const QORPolyOverlayFace* face : operand->faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) Add(face, triangle);
}

bool SurfaceProbe::IsNear(const QORMathPoint& point, double distance) const {
  if (!_tree) {
    std::vector<Poly::EditableBoxTree::Item> items;
    items.reserve(_triangles.size());
    // `items.size()` is read before the item goes in, so the key is the index of the triangle in
    // `_triangles`.
    for (const auto& [a, b, c] : _triangles)
      items.push_back({QORPolyBoxf(QORMathBox(a, b, c)), items.size()});
    _tree.emplace(std::move(items));
  }
  QORMathBox reach(point, point);
  reach.Inflate(distance);
  const QORPolyBoxf box(reach);
  bool isNear = false;
  _tree->Descend([&](const QORPolyBoxf& other) { return other.IsIntersecting(box); },
                 [&](std::span<const Poly::EditableBoxTree::Item> items) {
                   isNear = std::ranges::any_of(items, [&](const Poly::EditableBoxTree::Item& item) {
                     return item.box.IsIntersecting(box) &&
                            QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(
                                point, _triangles[item.key].data()) <= distance * distance;
                   });
                   // `isNear` is set anew for each batch of items. The descent has to end at a
                   // hit, or a later batch would overwrite it.
                   return !isNear;
                 });
  return isNear;
}

std::optional<int> SurfaceProbe::GetDepth(const QORMathPoint& point, double clearance) const {
  if (IsNear(point, clearance)) return std::nullopt;
  const QORMathVector up(0, 0, 1);
  if (!_depths) {
    _depths.emplace();
    for (const Corners& corners : _triangles) _depths->Add(corners, 1);
    _depths->Build(Poly::CallingThread, &up);
  }
  // Crossings on the lower side of the point are left out. A ray that enters a solid and leaves it
  // again adds up to 0.
  int depth = 0;
  _depths->ForEachCrossing(point, up, [&](const auto& crossing) {
    if (crossing.height > 0) depth += crossing.change;
  });
  return depth;
}

}  // namespace PolyOverlay
