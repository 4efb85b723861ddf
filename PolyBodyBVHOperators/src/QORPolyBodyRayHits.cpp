#include "QORPolyBodyRayHits.h"

#include <algorithm>
#include <tuple>

namespace {

bool IsBefore(const QORPolyBodyRayHit& a, const QORPolyBodyRayHit& b) {
  const int faceA = a.face->GetIndex(), faceB = b.face->GetIndex();
  return std::tie(a.object, a.isWayOut, a.normal.x, faceA, a.triangle) <
         std::tie(b.object, b.isWayOut, b.normal.x, faceB, b.triangle);
}

}  // namespace

// "Closer than the resolution" alone is no order. So the hits are put in order by their exact distances and
// cut into groups, and only then each group by what it hits.
void QORPolyBodyRayHits::Arrange(std::size_t firstHit, double resolution) {
  const auto begin = hits.begin() + firstHit;
  std::sort(begin, hits.end(), [](const QORPolyBodyRayHit& a, const QORPolyBodyRayHit& b) {
    return a.distance != b.distance ? a.distance < b.distance : IsBefore(a, b);
  });
  auto kept = begin;
  for (auto first = begin, last = first; first != hits.end(); first = last) {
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
  hits.erase(kept, hits.end());
}
