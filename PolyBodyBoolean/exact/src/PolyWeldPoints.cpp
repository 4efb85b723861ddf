#include "PolyWeldPoints.h"

#include <bit>
#include <cstdint>

std::vector<int> Poly::WeldPoints(std::vector<QORMathPoint>& points) {
  const auto hash = [](const QORMathPoint& p) {
    std::uint64_t h = 0;
    for (double c : {p.x, p.y, p.z}) {
      h = (h ^ std::bit_cast<std::uint64_t>(c + 0.0)) * 0x9E3779B97F4A7C15u;  // -0.0 + 0.0 is 0.0
      h ^= h >> 32;
    }
    return h;
  };
  const std::size_t size = std::bit_ceil(2 * points.size() + 1);
  std::vector<int> table(size, -1), where(points.size());
  int count = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    std::size_t slot = hash(points[i]) & (size - 1);
    while (table[slot] >= 0 && points[table[slot]] != points[i]) slot = (slot + 1) & (size - 1);
    if (table[slot] < 0) {
      points[count] = points[i];
      table[slot] = count++;
    }
    where[i] = table[slot];
  }
  points.resize(count);
  return where;
}
