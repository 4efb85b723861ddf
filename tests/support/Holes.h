#pragma once

#include <functional>

#include "Measures.h"
#include "QORMathBox.h"
#include "QORProgressCallback.h"
#include "RationalClipping.h"

/// For the tests of repairs: surfaces with holes, and whether they cross themselves.
namespace test {

/// Whether the other's corners, except common ones, lie on one side of the plane by far more than rounding
/// errors.
inline bool HasClearlyOnOneSide(const Triangle& plane, const Triangle& other) {
  const QORMathVector u = plane[1] - plane[0], v = plane[2] - plane[0];
  int nbAbove = 0, nbBelow = 0, nbCommon = 0;
  for (const QORMathPoint& p : other) {
    const double height = (u ^ v) * (p - plane[0]),
                 error = 1e-9 * u.Norm() * v.Norm() * p.DistanceTo(plane[0]);
    nbAbove += height > error;
    nbBelow += height < -error;
    nbCommon += std::find(plane.begin(), plane.end(), p) != plane.end();
  }
  return std::max(nbAbove, nbBelow) + nbCommon == 3;
}

/// Whether what two triangles have in common has a corner that is not a corner of both. One has an area.
inline bool DoCross(const Triangle& a, const Triangle& b) {
  if (!QORMathBox(a[0], a[1], a[2]).IsIntersecting(QORMathBox(b[0], b[1], b[2]))) return false;
  if (HasClearlyOnOneSide(a, b) || HasClearlyOnOneSide(b, a)) return false;
  const rational::Triangle first(a.data()), second(b.data());
  const rational::Triangle& window = first.IsFlat() ? second : first;
  const rational::Triangle& other = first.IsFlat() ? first : second;
  if (window.HasOnOneSide(other.corners)) return false;
  const auto isCorner = [](const rational::Triangle& triangle, const rational::Vector& p) {
    return std::find(triangle.corners.begin(), triangle.corners.end(), p) != triangle.corners.end();
  };
  const rational::Polygon common = rational::Clip({other.corners.begin(), other.corners.end()}, window);
  return std::any_of(common.begin(), common.end(),
                     [&](const rational::Vector& p) { return !isCorner(first, p) || !isCorner(second, p); });
}

/// Counts the crossing pairs of which at least one triangle is `from` or later.
inline int NbCrossings(const Soup& soup, std::size_t from = 0) {
  int count = 0;
  for (std::size_t t = from; t < soup.triangles.size(); ++t)
    for (std::size_t other = 0; other < t; ++other)
      count += DoCross(GetTriangle(soup, t), GetTriangle(soup, other));
  return count;
}

inline QORMathPoint GetCenter(const Soup& soup, std::size_t t) {
  return (soup.Corner(t, 0) + soup.Corner(t, 1) + soup.Corner(t, 2)) * (1.0 / 3.0);
}

/// Without the triangles whose centres lie in the hole.
inline Soup WithHole(const Soup& soup, const std::function<bool(const QORMathPoint&)>& isInHole) {
  Soup rest{soup.points, {}};
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    if (!isInHole(GetCenter(soup, t))) rest.triangles.push_back(soup.triangles[t]);
  return rest;
}

/// The cube from 0 to n, each side cut into squares of size 1.
inline Soup GridCube(int n) {
  Soup soup;
  for (int side = 0; side < 6; ++side)
    for (int square = 0; square < n * n; ++square) {
      const int first = static_cast<int>(soup.points.size()), axis = side / 2, isHigh = side % 2;
      for (const auto& [u, v] : {std::pair(0, 0), {1, 0}, {1, 1}, {0, 1}}) {
        QORMathPoint& p = soup.points.emplace_back();
        p[axis] = isHigh * n;
        p[(axis + 2 - isHigh) % 3] = square % n + u;
        p[(axis + 1 + isHigh) % 3] = square / n + v;
      }
      soup.triangles.push_back({first, first + 1, first + 2});
      soup.triangles.push_back({first, first + 2, first + 3});
    }
  return Welded(soup);
}

/// For each triangle the axis direction, 0 to 5, in which it lies farthest from a centre: six faces for a
/// cube or a ball.
inline std::vector<int> SixFaces(const Soup& soup, const QORMathPoint& center) {
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const QORMathVector v = GetCenter(soup, t) - center;
    int axis = 0;
    for (const int other : {1, 2})
      if (std::abs(v[other]) > std::abs(v[axis])) axis = other;
    faces.push_back(2 * axis + (v[axis] > 0));
  }
  return faces;
}

/// Refuses from its n-th call on, counted from 1.
struct RefusingProgress : QORProgressCallback {
  explicit RefusingProgress(int n) : left(n) {}
  bool SetProgress(double, double) override { return --left > 0; }
  int left;
};

}  // namespace test
