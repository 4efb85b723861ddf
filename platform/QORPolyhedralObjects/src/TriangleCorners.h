#pragma once

#include <algorithm>
#include <array>
#include <vector>

inline bool Holds(const std::array<int, 3>& corners, int vertex) {
  return corners[0] == vertex || corners[1] == vertex || corners[2] == vertex;
}

/// Which corner, from 0, of a triangle that holds the vertex.
inline int CornerOf(const std::array<int, 3>& corners, int vertex) {
  return corners[0] == vertex ? 0 : corners[1] == vertex ? 1 : 2;
}

/// The position, from 1, of a number in an ascending list; 0 when it is not there.
inline int PositionIn(const std::vector<int>& numbers, int number) {
  const auto found = std::lower_bound(numbers.begin(), numbers.end(), number);
  return found != numbers.end() && *found == number ? static_cast<int>(found - numbers.begin()) + 1 : 0;
}
