#include "QORPolyBodyRayCastingIntersection.h"

#include <algorithm>
#include <tuple>

namespace {

bool IsBefore(const QORPolyBodyRayHit& a, const QORPolyBodyRayHit& b) {
  return std::tie(a.object, a.isWayOut, a.normal.x, a.faceIndex, a.triangle) <
         std::tie(b.object, b.isWayOut, b.normal.x, b.faceIndex, b.triangle);
}

}  // namespace

// "Closer than the resolution" alone is no order. So the hits are put in order by their exact distances and
// cut into groups, and only then each group by what it hits.
QORPolyBodyRayCastingIntersection::QORPolyBodyRayCastingIntersection(
    int rayId, std::vector<QORPolyBodyRayHit>& hits, std::vector<QORPolyBodyProjectedPoint> projected,
    double resolution)
    : _projected(std::move(projected)), _rayId(rayId) {
  std::sort(hits.begin(), hits.end(), [](const QORPolyBodyRayHit& a, const QORPolyBodyRayHit& b) {
    return a.distance != b.distance ? a.distance < b.distance : IsBefore(a, b);
  });
  auto kept = hits.begin();
  for (auto first = hits.begin(), last = first; first != hits.end(); first = last) {
    // Triangles that the ray hits at the same place are never cut apart by rounding.
    const double limit = first->distance + resolution;
    while (last != hits.end() &&
           (last->distance <= limit || last->distance <= (last - 1)->distance + 1e-3 * resolution))
      ++last;
    if (last - first > 1) std::sort(first, last, IsBefore);
    const auto group = kept;
    for (auto hit = first; hit != last; ++hit) {
      bool isNew = true;
      for (auto other = kept; isNew && other != group;) {
        const QORMathVector turn = hit->normal - (--other)->normal;
        if (other->object != hit->object || turn.x > resolution) break;
        isNew = std::max({std::abs(turn.x), std::abs(turn.y), std::abs(turn.z)}) > resolution;
      }
      if (!isNew) continue;
      if (kept != hit) *kept = std::move(*hit);
      ++kept;
    }
  }
  _hits.assign(std::make_move_iterator(hits.begin()), std::make_move_iterator(kept));
}

const QORPolyBodyRayHit& QORPolyBodyRayCastingIntersection::Current() const {
  static const QORPolyBodyRayHit none;
  return End() ? none : _hits[_current];
}

HRESULT QORPolyBodyRayCastingIntersection::GetTrianglePoints(QORMathPoint& a, QORMathPoint& b,
                                                             QORMathPoint& c) const {
  if (Current().projected < 0) return E_FAIL;
  const auto& points = _projected[Current().projected].points;
  a = points[0], b = points[1], c = points[2];
  return S_OK;
}
HRESULT QORPolyBodyRayCastingIntersection::GetTriangleNormals(QORMathVector& a, QORMathVector& b,
                                                              QORMathVector& c) const {
  if (Current().projected < 0) return E_FAIL;
  const auto& normals = _projected[Current().projected].normals;
  a = normals[0], b = normals[1], c = normals[2];
  return S_OK;
}
HRESULT QORPolyBodyRayCastingIntersection::GetTriangleWs(double& a, double& b, double& c) const {
  if (Current().projected < 0) return E_FAIL;
  const auto& weights = _projected[Current().projected].weights;
  a = weights[0], b = weights[1], c = weights[2];
  return S_OK;
}
