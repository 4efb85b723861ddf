#pragma once

#include <vector>

#include "PolyThreadMode.h"
#include "QORMathPoint.h"

namespace Poly {

/// Leaves each position once, in the order of first appearance, and tells for each point where it went.
std::vector<int> WeldPoints(std::vector<QORMathPoint>& points, ThreadMode mode = AllThreads);

/// Does to an array beside the points, or beside the first of them, what welding did to the points.
template <class T>
void FollowWelding(const std::vector<int>& welded, std::vector<T>& values) {
  int count = 0;
  for (std::size_t i = 0; i < values.size(); ++i)
    if (welded[i] == count) values[count++] = values[i];
  values.resize(count);
}

}  // namespace Poly
