#include "PolyWeldPoints.h"

#include <atomic>
#include <bit>
#include <cstdint>

#include "PolyForEachRange.h"

namespace {

std::uint64_t HashOf(const QORMathPoint& p) {
  std::uint64_t hash = 0;
  for (double c : {p.x, p.y, p.z}) {
    hash = (hash ^ std::bit_cast<std::uint64_t>(c + 0.0)) * 0x9E3779B97F4A7C15u;  // -0.0 + 0.0 is 0.0
    hash ^= hash >> 32;
  }
  return hash;
}

}  // namespace

std::vector<int> Poly::WeldPoints(std::vector<QORMathPoint>& points, ThreadMode mode) {
  constexpr auto relaxed = std::memory_order_relaxed;
  const auto forEachPoint = [&](const auto& body) {
    ForEachRange(
        points.size(), 8192,
        [&](std::size_t begin, std::size_t end, unsigned) {
          for (std::size_t i = begin; i < end; ++i) body(static_cast<int>(i));
        },
        mode);
  };

  // Equal points meet in the first slot on their way that is free or holds one of them, whoever comes first.
  // In the end the slot keeps the lowest.
  const std::size_t size = std::bit_ceil(2 * points.size() + 1);
  std::vector<int> table(size, -1), where(points.size());
  forEachPoint([&](int i) {
    for (std::size_t slot = HashOf(points[i]) & (size - 1);; slot = (slot + 1) & (size - 1)) {
      std::atomic_ref entry(table[slot]);
      int held = entry.load(relaxed);
      if (held < 0 && entry.compare_exchange_strong(held, i, relaxed)) held = i;
      if (points[held] != points[i]) continue;
      while (i < held && !entry.compare_exchange_weak(held, i, relaxed)) {
      }
      where[i] = static_cast<int>(slot);
      return;
    }
  });

  int count = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    int& first = table[where[i]];
    if (first == static_cast<int>(i)) {
      points[count] = points[i];
      first = ~count++;  // from now on the slot tells the new place, turned so that no later point equals it
    }
    where[i] = ~first;
  }
  points.resize(count);
  return where;
}
