#include "QORPolyBodyRayCastingIntersection.h"

#include <algorithm>
#include <tuple>

void QORPolyBodyRayCastingIntersection::AddIntersectionPoint(QORPolyBodyRayHit hit) {
  _hits.push_back(std::move(hit));
  _arranged = false;
  _current = static_cast<std::size_t>(-1);
}

/// Hits closer to each other than the resolution are put in order by what they hit. "Closer than the
/// resolution" alone is no order, so groups are cut first, by exact distances.
void QORPolyBodyRayCastingIntersection::Arrange() {
  if (_arranged) return;
  _arranged = true;
  if (_hits.size() == 1) return;
  struct Place {
    double distance;
    bool isWayOut;
    std::size_t hit;
  };
  std::vector<Place> places;
  places.reserve(_hits.size());
  for (std::size_t i = 0; i < _hits.size(); ++i) {
    const QORMathVector way = _hits[i].point - _origin;
    places.push_back({way.Norm(), way * _hits[i].normal > _resolution, i});
  }
  const auto isBefore = [&](const Place& a, const Place& b) {
    const QORPolyBodyRayHit &x = _hits[a.hit], &y = _hits[b.hit];
    return std::tie(x.object, a.isWayOut, x.normal.x, x.faceIndex, x.triangle) <
           std::tie(y.object, b.isWayOut, y.normal.x, y.faceIndex, y.triangle);
  };
  std::sort(places.begin(), places.end(), [&](const Place& a, const Place& b) {
    return a.distance != b.distance ? a.distance < b.distance : isBefore(a, b);
  });

  std::vector<QORPolyBodyRayHit> kept;
  kept.reserve(_hits.size());
  for (auto first = places.begin(), last = first; first != places.end(); first = last) {
    // Triangles that the ray hits at the same place are never cut apart by rounding.
    while (last != places.end() && (last->distance <= first->distance + _resolution ||
                                    last->distance <= (last - 1)->distance + 1e-3 * _resolution))
      ++last;
    std::sort(first, last, isBefore);
    const std::size_t before = kept.size();
    for (auto place = first; place != last; ++place) {
      QORPolyBodyRayHit& hit = _hits[place->hit];
      bool isNew = true;
      for (std::size_t i = kept.size(); isNew && i > before; --i) {
        const QORMathVector turn = hit.normal - kept[i - 1].normal;
        if (kept[i - 1].object != hit.object || turn.x > _resolution) break;
        isNew = std::max({std::abs(turn.x), std::abs(turn.y), std::abs(turn.z)}) > _resolution;
      }
      if (isNew) kept.push_back(std::move(hit));
    }
  }
  _hits = std::move(kept);
}

QORPolyBodyRayCastingIntersection& QORPolyBodyRayCastingIntersection::Begin() {
  Arrange();
  _current = 0;
  return *this;
}
QORPolyBodyRayCastingIntersection& QORPolyBodyRayCastingIntersection::operator++() {
  if (!End()) ++_current;
  return *this;
}

const QORPolyBodyRayHit& QORPolyBodyRayCastingIntersection::Current() const {
  static const QORPolyBodyRayHit none;
  return End() ? none : _hits[_current];
}

HRESULT QORPolyBodyRayCastingIntersection::GetTrianglePoints(QORMathPoint& a, QORMathPoint& b,
                                                             QORMathPoint& c) const {
  const auto& projected = Current().projected;
  if (!projected) return E_FAIL;
  a = projected->points[0], b = projected->points[1], c = projected->points[2];
  return S_OK;
}
HRESULT QORPolyBodyRayCastingIntersection::GetTriangleNormals(QORMathVector& a, QORMathVector& b,
                                                              QORMathVector& c) const {
  const auto& projected = Current().projected;
  if (!projected) return E_FAIL;
  a = projected->normals[0], b = projected->normals[1], c = projected->normals[2];
  return S_OK;
}
HRESULT QORPolyBodyRayCastingIntersection::GetTriangleWs(double& a, double& b, double& c) const {
  const auto& projected = Current().projected;
  if (!projected) return E_FAIL;
  a = projected->weights[0], b = projected->weights[1], c = projected->weights[2];
  return S_OK;
}
