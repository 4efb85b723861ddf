#include "QORPolyBodyRayCastingRayPacker.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "PolyForEachRange.h"

namespace {

/// Numbers the ways through a box: rays with the same number enter it near each other and leave it near each
/// other, and for near numbers that holds more or less.
class WaysThroughBox {
  static constexpr int NbBits = 2, NbCells = 1 << NbBits;  ///< for each coordinate of both places

 public:
  static constexpr std::size_t Count = 1 << 6 * NbBits;

  explicit WaysThroughBox(const QORPolyBoxf& box) : _box(box) {
    for (int axis = 0; axis < 3; ++axis)
      _cellsPerLength[axis] = NbCells / (double(box.high[axis]) - box.low[axis]);
  }

  /// Rays that start in the box enter it there.
  std::uint32_t Find(const QORMathPoint& origin, const QORMathVector& direction) const {
    double enter = 0.0, leave = std::numeric_limits<double>::infinity();
    for (int axis = 0; axis < 3; ++axis) {
      if (direction[axis] == 0.0) continue;
      const double a = (_box.low[axis] - origin[axis]) / direction[axis];
      const double b = (_box.high[axis] - origin[axis]) / direction[axis];
      enter = std::max(enter, std::min(a, b));
      leave = std::min(leave, std::max(a, b));
    }
    if (!(enter <= leave && leave < std::numeric_limits<double>::infinity())) return 0;
    // The highest bits of all coordinates come first.
    std::uint32_t way = 0;
    for (int i = 0; i < 6; ++i) {
      const int axis = i % 3;
      const double place = origin[axis] + (i < 3 ? enter : leave) * direction[axis] - _box.low[axis];
      const double share = place * _cellsPerLength[axis];
      const std::uint32_t cell = share > 0.0 ? static_cast<std::uint32_t>(std::min(share, NbCells - 1.0)) : 0;
      for (int bit = 0; bit < NbBits; ++bit) way |= (cell >> bit & 1) << (6 * bit + i);
    }
    return way;
  }

 private:
  QORPolyBoxf _box;
  double _cellsPerLength[3];
};

}  // namespace

QORPolyBodyRayCastingRayPacker::QORPolyBodyRayCastingRayPacker(std::span<const QORMathPoint> origins,
                                                               std::span<const QORMathVector> directions,
                                                               const QORPolyBoxf& scene,
                                                               std::size_t nbTriangles, int largestPackSize,
                                                               Poly::ThreadMode mode)
    : _packSize(largestPackSize > 0 ? largestPackSize : 256),
      _rays(std::min(origins.size(), directions.size())) {
  // Where the caches hold most of the scene, to order the rays takes longer than it spares: measured, with
  // half a million rays, on spheres and machine parts.
  constexpr std::size_t MostTrianglesInCaches = 100'000;
  if (GetNbPacks() < 2 || nbTriangles <= MostTrianglesInCaches) {
    std::iota(_rays.begin(), _rays.end(), 0);
    return;
  }
  const WaysThroughBox ways(scene);
  std::vector<std::uint32_t> wayOf(_rays.size()), places(ways.Count + 1);
  const auto fill = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i) wayOf[i] = ways.Find(origins[i], directions[i]);
  };
  Poly::ForEachRange(wayOf.size(), 4096, fill, mode);
  // There are few ways, so counting their rays tells where each ray goes.
  for (const std::uint32_t way : wayOf) ++places[way + 1];
  std::partial_sum(places.begin(), places.end(), places.begin());
  for (std::uint32_t i = 0; i < wayOf.size(); ++i) _rays[places[wayOf[i]]++] = i;
}
