#include "QORPolyBodyRayHitCompare.h"

#include <algorithm>
#include <array>
#include <span>

namespace {

using Hits = QORPolyBodyRayHitCompare::Hits;

enum { ByDistance, ByObject, NbValues = 6 };
struct Key {
  std::array<double, NbValues> values;
  std::size_t position;  ///< of the hit
};

/// Appends the hits with these keys to `kept`, in the order of that value and of those behind it.
///
/// "Within the resolution" is no order that could be given to a sort. So the hits are sorted by the exact
/// first value and cut into groups, then each group by the second one, and so on.
void Keep(std::span<Key> keys, int value, double resolution, const Hits& hits, Hits& kept) {
  if (keys.size() == 1 || value == NbValues) {
    kept.push_back(hits[std::ranges::min_element(keys, {}, &Key::position)->position]);
    return;
  }
  const auto of = [=](const Key& key) { return key.values[value]; };
  std::ranges::sort(keys, {}, of);
  const double width = value == ByObject ? 0.0 : resolution;
  for (std::size_t first = 0, last = 1; first < keys.size(); first = last++) {
    // Values that only rounding keeps apart are never parted by the end of a group.
    while (last < keys.size() &&
           of(keys[last]) <= std::max(of(keys[first]) + width, of(keys[last - 1]) + 1e-3 * width))
      ++last;
    Keep(keys.subspan(first, last - first), value + 1, resolution, hits, kept);
  }
}

}  // namespace

bool QORPolyBodyRayHitCompare::ArrangeFew(const QORMathPoint& origin, Hits& hits, std::size_t first) const {
  constexpr std::size_t Few = 16;
  const std::size_t count = hits.size() - first;
  if (count < 2) return true;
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

void QORPolyBodyRayHitCompare::Arrange(const QORMathPoint& origin, Hits& hits, std::size_t first) const {
  if (hits.size() - first < 2) return;
  Poly::SmallVector<Key, 8> keys;
  for (std::size_t i = first; i < hits.size(); ++i) {
    const QORMathVector way = hits[i].point - origin, &normal = hits[i].normal;
    keys.push_back({{way.Norm(), double(hits[i].object), way * normal, normal.x, normal.y, normal.z}, i});
  }
  Hits kept;
  Keep(keys, ByDistance, _resolution, hits, kept);
  std::copy(kept.begin(), kept.end(), hits.begin() + first);
  while (hits.size() > first + kept.size()) hits.pop_back();
}
