#pragma once

#include <array>

inline bool Holds(const std::array<int, 3>& corners, int vertex) {
  return corners[0] == vertex || corners[1] == vertex || corners[2] == vertex;
}
