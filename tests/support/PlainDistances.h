#pragma once

#include <algorithm>
#include <cmath>

#include "Measures.h"

/// Distances by the textbook, in doubles, for loops over all triangles where rational numbers take too long.
namespace test {

inline double Distance(const QORMathPoint& p, const QORMathPoint& start, const QORMathPoint& end) {
  const QORMathVector bar = end - start, way = p - start;
  return (way - bar * (bar * bar > 0 ? std::clamp(way * bar / (bar * bar), 0.0, 1.0) : 0)).Norm();
}

inline double Distance(const QORMathPoint& p, const Triangle& t) {
  const QORMathVector normal = (t[1] - t[0]) ^ (t[2] - t[0]);
  bool isAbove = true;
  double least = HUGE_VAL;
  for (int k = 0; k < 3; ++k) {
    isAbove &= ((t[(k + 1) % 3] - t[k]) ^ (p - t[k])) * normal > 0;
    least = std::min(least, Distance(p, t[k], t[(k + 1) % 3]));
  }
  if (!isAbove) return least;
  const bool isSliver = normal.Norm() < 1e-2 * (t[0].SquareDistanceTo(t[1]) + t[0].SquareDistanceTo(t[2]));
  return isSliver ? std::sqrt(SquareDistance(p, t)) : std::abs(normal * (p - t[0])) / normal.Norm();
}

inline double Distance(const QORMathPoint& p, const Soup& soup) {
  double least = HUGE_VAL;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    least = std::min(least, Distance(p, GetTriangle(soup, t)));
  return least;
}

/// How far the first surface travels along a direction of length 1 until a corner meets a triangle or an edge
/// an edge; infinite when that never happens. For surfaces that are apart and lie at random.
inline double WayToContact(const Soup& a, const Soup& b, const QORMathVector& direction) {
  double least = HUGE_VAL;
  // Solves way * direction = gap + s * u + t * v.
  const auto meet = [&](const QORMathVector& gap, const QORMathVector& u, const QORMathVector& v,
                        double mostSum) {
    const double determinant = (u ^ v) * direction;
    const double way = (u ^ v) * gap / determinant, s = (v ^ gap) * direction / determinant,
                 t = (gap ^ u) * direction / determinant;
    if (way >= 0 && std::min(s, t) >= 0 && std::max(s, t) <= 1 && s + t <= mostSum)
      least = std::min(least, way);
  };
  for (std::size_t i = 0; i < a.triangles.size(); ++i)
    for (std::size_t j = 0; j < b.triangles.size(); ++j) {
      const Triangle p = GetTriangle(a, i), q = GetTriangle(b, j);
      for (int k = 0; k < 3; ++k) {
        meet(q[0] - p[k], q[1] - q[0], q[2] - q[0], 1);
        meet(q[k] - p[0], p[0] - p[1], p[0] - p[2], 1);
        for (int l = 0; l < 3; ++l) meet(q[l] - p[k], q[(l + 1) % 3] - q[l], p[k] - p[(k + 1) % 3], 2);
      }
    }
  return least;
}

}  // namespace test
