#pragma once

#include <vector>

#include "PolyThreadMode.h"
#include "QORMathPoint.h"

namespace Poly {

/// Leaves each position once, in the order of first appearance, and tells for each point where it went.
std::vector<int> WeldPoints(std::vector<QORMathPoint>& points, ThreadMode mode = AllThreads);

}  // namespace Poly
