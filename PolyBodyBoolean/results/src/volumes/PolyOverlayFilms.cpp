/*
 * Finds thin enclosed regions between the two operands. `Measure` sums area and signed volume by
 * volume number, `EndMeasuring` merges the numbers that belong together and tells whether a
 * candidate is left, `Collect` gathers the facets of the candidates, and `GetFilms` picks the
 * films among them. The calls have to come in this order, with the triangles passed twice, because
 * facets are stored only for regions whose final sums make them candidates.
 */
#include "PolyOverlayFilms.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "PolyOverlayVolumeFiliation.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace PolyOverlay {

void FilmFinder::Measure(const Sides& sides, const QORMathPoint corners[3]) {
  while (_united.Size() <= std::max(sides.back, sides.front)) _united.Add();
  _regions.resize(_united.Size());
  if (!sides.isBoundary) {
    // Nothing separates the two sides here, so both numbers stand for one region.
    _united.Unite(sides.back, sides.front);
    return;
  }
  if (!_origin) _origin = corners[0];
  const QORMathVector normal = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
  // The signed tetrahedra between a fixed origin and the triangles add up to the volume of a
  // closed region. An origin on the surface keeps the terms small.
  const double area = normal.Norm() / 2, volume = (corners[0] - *_origin) * normal / 6;
  for (const int number : {sides.back, sides.front}) {
    Region& region = _regions[number];
    region.area += area;
    // The triangle faces the regions on its two sides in opposite ways, hence the two signs. Which
    // of them is positive does not matter, since `IsCandidate` takes the absolute value.
    region.volume += number == sides.front ? volume : -volume;
    region.isEnclosed = region.isEnclosed && !sides.isFar;
  }
}

// A flat slab of base 10 and height 0.1 has volume 1 and an area of about 20, so twice the volume
// over the area gives its height. With a thickness of 0.2 it passes, as 2 < 4. An empty region
// fails, as 0 < 0 is false.
bool FilmFinder::IsCandidate(int number) const {
  const Region& region = _regions[number];
  return number > OuterVolume && region.isEnclosed && 2 * std::abs(region.volume) < _thickness * region.area;
}

bool FilmFinder::EndMeasuring() {
  for (int number = 0; number < std::ssize(_regions); ++number) {
    const int least = _united.Find(number);
    if (least == number) continue;
    _regions[least].area += _regions[number].area;
    _regions[least].volume += _regions[number].volume;
    _regions[least].isEnclosed = _regions[least].isEnclosed && _regions[number].isEnclosed;
    // With its area back at 0, a merged number is no candidate any more.
    _regions[number] = {};
  }
  for (int number = 0; number < std::ssize(_regions); ++number)
    if (IsCandidate(number)) return true;
  return false;
}

void FilmFinder::Collect(const Sides& sides, const QORMathPoint corners[3]) {
  if (!sides.isBoundary) return;
  const int back = _united.Find(sides.back), front = _united.Find(sides.front);
  for (const auto& [number, neighbour] : {std::pair(back, front), std::pair(front, back)}) {
    if (!IsCandidate(number)) continue;
    // A triangle with the same region on both sides rules that region out for good, since later
    // calls stop at `IsCandidate`.
    _regions[number].isEnclosed = back != front;
    _regions[number].facets.push_back(
        {{corners[0], corners[1], corners[2]}, {sides.isOf[0], sides.isOf[1]}, neighbour});
  }
}

/// Looks at the corners of each triangle, at the middles of its sides and at its own middle: the other
/// operand has to be near everywhere. A lump on a film, or a thin wall of one operand alone, has places where
/// it is not.
bool FilmFinder::IsThin(const Region& region) const {
  constexpr std::size_t MostFacets = 1000;  // each is compared with all others
  // Too large a region is reported as not thin, without a comparison.
  if (region.facets.size() > MostFacets) return false;
  const auto isNear = [&](const QORMathPoint& place, int operand) {
    return std::ranges::any_of(region.facets, [&](const Facet& facet) {
      return facet.isOf[operand] && QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(
                                        place, facet.corners) <= _thickness * _thickness;
    });
  };
  return std::ranges::all_of(region.facets, [&](const Facet& facet) {
    // A facet that belongs to both operands has the other one right there.
    if (facet.isOf[0] && facet.isOf[1]) return true;
    const auto& [a, b, c] = facet.corners;
    const QORMathPoint places[] = {a,
                                   b,
                                   c,
                                   a + (b - a) * 0.5,
                                   b + (c - b) * 0.5,
                                   c + (a - c) * 0.5,
                                   a + ((b - a) + (c - a)) * (1.0 / 3)};
    const int other = facet.isOf[0] ? 1 : 0;
    return std::ranges::all_of(places, [&](const QORMathPoint& place) { return isNear(place, other); });
  });
}

// Numbers are visited in ascending order, which keeps `films` sorted for the binary search. Of two
// thin neighbours only the first is taken: if 3 is a film, 4 next to it is not.
std::vector<int> FilmFinder::GetFilms() const {
  std::vector<int> films;
  for (int number = 0; number < std::ssize(_regions); ++number) {
    if (!IsCandidate(number)) continue;
    const Region& region = _regions[number];
    const bool touchesFilm = std::ranges::any_of(region.facets, [&](const Facet& facet) {
      return std::ranges::binary_search(films, facet.neighbour);
    });
    if (!touchesFilm && IsThin(region)) films.push_back(number);
  }
  // The caller's numbers may have been merged, so those united with a film are returned as well.
  std::vector<int> all;
  for (int number = 0; number < std::ssize(_regions); ++number)
    if (std::ranges::binary_search(films, _united.Find(number))) all.push_back(number);
  return all;
}

}  // namespace PolyOverlay
