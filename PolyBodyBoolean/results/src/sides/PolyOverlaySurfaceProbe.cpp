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
  if (isReversed) std::swap(b, c);
}

void SurfaceProbe::Add(const QORPolyOverlayOperand* operand) {
  for (const QORPolyOverlayFace* face : operand->faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) Add(face, triangle);
}

template <class Visit>
void SurfaceProbe::ForEachNear(const QORMathPoint& point, double distance, const Visit& visit) const {
  if (!_tree) {
    std::vector<Poly::EditableBoxTree::Item> items;
    items.reserve(_triangles.size());
    for (const auto& [a, b, c] : _triangles)
      items.push_back({QORPolyBoxf(QORMathBox(a, b, c)), items.size()});
    _tree.emplace(std::move(items));
  }
  QORMathBox reach(point, point);
  reach.Inflate(distance);
  const QORPolyBoxf box(reach);
  _tree->Descend([&](const QORPolyBoxf& other) { return other.IsIntersecting(box); },
                 [&](std::span<const Poly::EditableBoxTree::Item> items) {
                   return std::ranges::all_of(items, [&](const Poly::EditableBoxTree::Item& item) {
                     return !item.box.IsIntersecting(box) ||
                            QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(
                                point, _triangles[item.key].data()) > distance * distance ||
                            visit(static_cast<int>(item.key));
                   });
                 });
}

std::optional<int> SurfaceProbe::GetDepth(const QORMathPoint& point, double clearance) const {
  bool isNear = false;
  ForEachNear(point, clearance, [&](int) {
    isNear = true;
    return false;
  });
  if (isNear) return std::nullopt;
  const QORMathVector up(0, 0, 1);
  if (!_depths) {
    _depths.emplace();
    for (const Corners& corners : _triangles) _depths->Add(corners, 1);
    _depths->Build(Poly::CallingThread, &up);
  }
  int depth = 0;
  _depths->ForEachCrossing(point, up, [&](const auto& crossing) {
    if (crossing.height > 0) depth += crossing.change;
  });
  return depth;
}

int SurfaceProbe::FindParallel(const QORMathPoint& point, const QORMathVector& normal,
                               double distance) const {
  constexpr double LeastCosine = 0.9;
  const QORMathVector direction = normal.Normalized();
  int first = std::ssize(_triangles), sense = 0;
  ForEachNear(point, distance, [&](int triangle) {
    const auto& [a, b, c] = _triangles[triangle];
    const double cosine = direction * ((b - a) ^ (c - a)).Normalized();
    if (triangle < first && std::fabs(cosine) > LeastCosine) {
      first = triangle;
      sense = cosine > 0 ? 1 : -1;
    }
    return true;
  });
  return sense;
}

}  // namespace PolyOverlay
