#pragma once

#include <array>
#include <map>

#include "RandomCases.h"
#include "Soup.h"

/// Solids on the lattice of whole numbers. They are cut alike everywhere, so wherever two of them touch they
/// have the same vertices, bars and triangles: they are operands that need no cutting.
namespace test {

using LatticePoint = std::array<int, 3>;

/// The surface of the unit cubes for whose lowest corner `holds` is true, within [0, size]^3.
template <class Predicate>
Soup LatticeSolid(int size, const Predicate& holds) {
  const auto isFull = [&](const LatticePoint& cube) {
    return std::all_of(cube.begin(), cube.end(), [&](int x) { return x >= 0 && x < size; }) && holds(cube);
  };
  Soup soup;
  std::map<LatticePoint, int> numbers;
  const auto step = [](LatticePoint point, int axis, int by = 1) {
    point[axis % 3] += by;
    return point;
  };
  const auto number = [&](const LatticePoint& point) {
    const auto [entry, isNew] = numbers.emplace(point, static_cast<int>(numbers.size()));
    if (isNew) soup.points.emplace_back(point[0], point[1], point[2]);
    return entry->second;
  };
  for (int i = 0; i < (size + 1) * (size + 1) * (size + 1); ++i)
    for (int axis = 0; axis < 3; ++axis) {
      const LatticePoint low{i % (size + 1), i / (size + 1) % (size + 1), i / (size + 1) / (size + 1)};
      if (isFull(low) == isFull(step(low, axis, -1))) continue;
      std::array quad{number(low), number(step(low, axis + 1)), number(step(step(low, axis + 1), axis + 2)),
                      number(step(low, axis + 2))};
      if (isFull(low)) std::swap(quad[1], quad[3]);
      soup.triangles.push_back({quad[0], quad[1], quad[2]});
      soup.triangles.push_back({quad[0], quad[2], quad[3]});
    }
  return soup;
}

inline Soup LatticeBox(const LatticePoint& low, const LatticePoint& high) {
  return LatticeSolid(std::max({high[0], high[1], high[2]}), [&](const LatticePoint& cube) {
    for (int axis = 0; axis < 3; ++axis)
      if (cube[axis] < low[axis] || cube[axis] >= high[axis]) return false;
    return true;
  });
}

inline Soup RandomLatticeBox(Random& random, int size) {
  LatticePoint low, high;
  for (int axis = 0; axis < 3; ++axis) {
    low[axis] = UniformInt(random, 0, size - 1);
    high[axis] = UniformInt(random, low[axis] + 1, size);
  }
  return LatticeBox(low, high);
}

}  // namespace test
