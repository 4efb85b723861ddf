#include "QORPolyBodyRayHitCompare.h"

#include <algorithm>

bool QORPolyBodyRayHitCompare::ArrangeFew(const QORMathPoint& origin, Hits& hits, std::size_t first) const {
  constexpr std::size_t Few = 16;
  const std::size_t count = hits.size() - first;
  if (count > Few) return false;
  double distances[Few];
  for (std::size_t i = 0; i < count; ++i) {
    const QORPolyBodyRayHit hit = hits[first + i];
    const double distance = hit.point.DistanceTo(origin);
    std::size_t place = i;
    for (; place > 0 && distance < distances[place - 1]; --place) {
      hits[first + place] = hits[first + place - 1];
      distances[place] = distances[place - 1];
    }
    if (place < i) hits[first + place] = hit;
    distances[place] = distance;
  }
  for (std::size_t i = 1; i < count; ++i)
    if (distances[i] <= distances[i - 1] + _resolution) return false;
  return true;
}

void QORPolyBodyRayHitCompare::Arrange(const QORMathPoint& origin, Hits& hits, std::size_t first) {
  if (hits.size() - first < 2) return;
  _keys.clear();
  for (std::size_t i = first; i < hits.size(); ++i) {
    const QORMathVector way = hits[i].point - origin, &normal = hits[i].normal;
    _keys.push_back({{way.Norm(), double(hits[i].object), way * normal, normal.x, normal.y, normal.z}, i});
  }
  _kept.clear();
  Keep(_keys, Distance, hits);
  std::copy(_kept.begin(), _kept.end(), hits.begin() + first);
  while (hits.size() > first + _kept.size()) hits.pop_back();
}

void QORPolyBodyRayHitCompare::Keep(std::span<Key> keys, int value, const Hits& hits) {
  if (keys.size() == 1 || value == NbValues) {
    _kept.push_back(hits[std::ranges::min_element(keys, {}, &Key::position)->position]);
    return;
  }
  const auto of = [=](const Key& key) { return key.values[value]; };
  std::ranges::sort(keys, {}, of);
  const double width = value == Object ? 0.0 : _resolution;
  for (std::size_t first = 0, last = 1; first < keys.size(); first = last++) {
    // Values that only rounding keeps apart are never parted by the end of a group.
    while (last < keys.size() &&
           of(keys[last]) <= std::max(of(keys[first]) + width, of(keys[last - 1]) + 1e-3 * width))
      ++last;
    Keep(keys.subspan(first, last - first), value + 1, hits);
  }
}
