#pragma once

#include <bit>
#include <cstdint>

#include "PolyMap.h"
#include "QORMathPoint.h"

namespace Poly {

/// Makes positions keys of a Poly::Set or Poly::Map. They are equal when all their coordinates are.
struct PointComparator {
  static bool Equal(const QORMathPoint& a, const QORMathPoint& b) { return a == b; }
  static std::size_t Hash(const QORMathPoint& point) {
    std::uint64_t hash = 0;
    for (const double coordinate : {point.x, point.y, point.z}) {
      // Adding zero gives both zeros the same bits.
      hash = (hash ^ std::bit_cast<std::uint64_t>(coordinate + 0.0)) * 0x9e3779b97f4a7c15u;
      hash ^= hash >> 32;
    }
    return hash;
  }
};

template <class Value>
using PointMap = Map<QORMathPoint, Value, PointComparator>;

}  // namespace Poly
