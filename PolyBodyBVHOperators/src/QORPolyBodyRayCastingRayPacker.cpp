#include "QORPolyBodyRayCastingRayPacker.h"

#include <algorithm>
#include <numeric>

#include "PolyForEachRange.h"

namespace {

/// Rays with near keys enter the box near each other and leave it near each other. Those that start in the
/// box enter it there.
std::uint32_t GetKey(const QORMathPoint& origin, const QORMathVector& direction, const QORPolyBoxf& box) {
  double enter = 0.0, leave = std::numeric_limits<double>::infinity();
  for (int axis = 0; axis < 3; ++axis) {
    if (direction[axis] == 0.0) continue;
    const double a = (box.low[axis] - origin[axis]) / direction[axis];
    const double b = (box.high[axis] - origin[axis]) / direction[axis];
    enter = std::max(enter, std::min(a, b));
    leave = std::min(leave, std::max(a, b));
  }
  if (!(enter <= leave && leave < std::numeric_limits<double>::infinity())) return 0;
  // Some bits of each coordinate of both places, the highest bits of all of them first.
  constexpr int NbBits = 5;
  constexpr double NbCells = 1 << NbBits;
  std::uint32_t cells[6];
  for (int i = 0; i < 6; ++i) {
    const int axis = i % 3;
    const double place = origin[axis] + (i < 3 ? enter : leave) * direction[axis] - box.low[axis];
    const double share = place / (double(box.high[axis]) - box.low[axis]);
    cells[i] = share > 0.0 ? static_cast<std::uint32_t>(std::min(share * NbCells, NbCells - 1)) : 0;
  }
  std::uint32_t key = 0;
  for (int bit = NbBits - 1; bit >= 0; --bit)
    for (const std::uint32_t cell : cells) key = 2 * key + ((cell >> bit) & 1);
  return key;
}

}  // namespace

QORPolyBodyRayCastingRayPacker::QORPolyBodyRayCastingRayPacker(std::span<const QORMathPoint> origins,
                                                               std::span<const QORMathVector> directions,
                                                               const QORPolyBoxf& scene,
                                                               std::size_t nbTriangles, int largestPackSize,
                                                               Poly::ThreadMode mode)
    : _packSize(largestPackSize > 0 ? largestPackSize : 256),
      _rays(std::min(origins.size(), directions.size())) {
  constexpr std::size_t BytesPerTriangle = 200, BytesOfCaches = 1 << 20;
  if (GetNbPacks() < 2 || nbTriangles * BytesPerTriangle < BytesOfCaches) {
    std::iota(_rays.begin(), _rays.end(), 0);
    return;
  }
  std::vector<std::uint64_t> keys(_rays.size());  // with the ray's position in the lower half
  const auto fill = [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t i = begin; i < end; ++i)
      keys[i] = std::uint64_t{GetKey(origins[i], directions[i], scene)} << 32 | i;
  };
  Poly::ForEachRange(keys.size(), 4096, fill, mode);
  std::sort(keys.begin(), keys.end());
  std::transform(keys.begin(), keys.end(), _rays.begin(),
                 [](std::uint64_t key) { return static_cast<std::uint32_t>(key); });
}
