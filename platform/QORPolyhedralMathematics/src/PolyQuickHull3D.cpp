/*
 * Builds a convex hull by starting from a tetrahedron and adding the other points one at a time.
 * The triangles that a point sees give way to new ones between it and their outline. Points that
 * span no volume give S_FALSE and no triangles.
 */
#include "PolyQuickHull3D.h"

#include <algorithm>

#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyExactArithmetic.h"

HRESULT Poly::QuickHull3D(std::span<const QORMathPoint> points, std::vector<std::array<int, 3>>& triangles) {
  const QORPolyExactArithmetic exact(QORPolyExactArithmetic::Floating);
  const int count = static_cast<int>(points.size());
  const auto sideOf = [&](const std::array<int, 3>& t, int p) {
    return exact.Orientation3D(points[t[0]], points[t[1]], points[t[2]], points[p]);
  };
  triangles.clear();

  int b = 1;
  while (b < count && points[b] == points[0]) ++b;
  int c = b + 1;
  while (c < count && QORPolyComputeTriangleNormal(points[0], points[b], points[c]) == QORMathVector()) ++c;
  int d = c + 1, side = 0;
  while (d < count && (side = sideOf({0, b, c}, d)) == 0) ++d;
  if (d >= count) return S_FALSE;
  // Keeps the inside on the side that is not positive, so a positive sign means that a point sees
  // the triangle.
  if (side > 0) std::swap(b, c);
  triangles = {{0, b, c}, {b, 0, d}, {c, b, d}, {0, c, d}};

  std::vector<std::pair<int, int>> horizon;
  for (int p = 1; p < count; ++p) {
    if (p == b || p == c || p == d) continue;
    horizon.clear();
    std::erase_if(triangles, [&](const std::array<int, 3>& t) {
      if (sideOf(t, p) <= 0) return false;
      // An edge between two removed triangles comes up once each way and cancels: {0,1,2} and
      // {2,1,3} leave 0-1, 2-0, 1-3 and 3-2.
      for (int k = 0; k < 3; ++k)
        if (!std::erase(horizon, std::pair(t[(k + 1) % 3], t[k]))) horizon.emplace_back(t[k], t[(k + 1) % 3]);
      return true;
    });
    for (const auto& [from, to] : horizon) triangles.push_back({from, to, p});
  }
  return S_OK;
}
