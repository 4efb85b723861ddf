#pragma once

#include <array>
#include <span>
#include <vector>

#include "QORMathPoint.h"
#include "QORResult.h"

namespace Poly {

/// The convex hull of a few points, by exact signs: triangles of indices from 0, counter-clockwise seen from
/// outside. S_FALSE, without triangles, when the points lie in one plane. It costs the square of their
/// number.
HRESULT QuickHull3D(std::span<const QORMathPoint> points, std::vector<std::array<int, 3>>& triangles);

}  // namespace Poly
