#include "PolyWeldPoints.h"

#include <bit>

#include "PolyWeld.h"

std::uint64_t Poly::HashOfPoint(const QORMathPoint& p) {
  std::uint64_t hash = 0;
  for (double c : {p.x, p.y, p.z}) {
    hash = (hash ^ std::bit_cast<std::uint64_t>(c + 0.0)) * 0x9E3779B97F4A7C15u;  // -0.0 + 0.0 is 0.0
    hash ^= hash >> 32;
  }
  return hash;
}

std::vector<int> Poly::WeldPoints(std::vector<QORMathPoint>& points, ThreadMode mode) {
  return Weld(
      points, [](const QORMathPoint& p) { return HashOfPoint(p); }, mode);
}
