#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
#include <utility>
#include <vector>

#include "PolyBoolean3DFileCoordinates.h"
#include "QORMathPoint.h"
#include "QORPolyExactArithmetic.h"

namespace Poly::Boolean3D {

using Corners = std::array<int, 3>;

struct RoundedPoint {
  QORMathPoint position;
  QORMathVector rounded;  ///< 1 along the axes in which it may differ from the exact point, else 0
  bool mayGo;             ///< all triangles at it were cut
  bool isEnd = false;     ///< of an edge of the body, and so stays
  double slack = 0;       ///< how far it may be off along these axes; `RoundedPoints` finds it
};

/// The points of a surface, with tests that allow for their slack: how far rounding may have moved them. It
/// counts only along the axes in which one of the points in question was rounded. Where nothing was, all
/// tests are exact.
class RoundedPoints {
 public:
  explicit RoundedPoints(std::vector<RoundedPoint> points) : _points(std::move(points)) {
    double largest = 0x1p-1000;
    for (const RoundedPoint& point : _points)
      largest = std::max(largest, LargestOf(point.position.ToVector()));
    _scale = std::ldexp(1.0, -std::ilogb(largest));
    for (RoundedPoint& point : _points) {
      point.position = point.position * _scale;
      point.slack = LargestOf(point.position.ToVector()) * 0x1p-50;
    }
  }

  std::size_t Size() const { return _points.size(); }
  const RoundedPoint& operator[](int i) const { return _points[i]; }
  /// Tells that a file may have moved a point by this much, along all axes.
  void Loosen(int i, double step) {
    _points[i].slack = std::max(_points[i].slack, step * _scale);
    _points[i].rounded = {1, 1, 1};
  }

  // Lengths are scaled, so that their products neither overflow nor vanish.
  QORMathVector Between(int a, int b) const { return _points[b].position - _points[a].position; }
  QORMathVector NormalOf(int a, int b, int c) const { return Between(a, b) ^ Between(a, c); }
  /// Returns the k for which the side between the corners k and k + 1 is the longest.
  int LongestSide(const Corners& c) const {
    const double squares[] = {Between(c[0], c[1]).SquareNorm(), Between(c[1], c[2]).SquareNorm(),
                              Between(c[2], c[0]).SquareNorm()};
    return static_cast<int>(std::max_element(squares, squares + 3) - squares);
  }

  bool AreClose(int a, int b) const {
    return IsWithin(Between(a, b), RoundedAxes({a, b}) * (_points[a].slack + _points[b].slack));
  }

  /// Returns true if a corner lies within the slack of the opposite side, so that rounding may have turned
  /// the triangle over.
  bool IsThin(const Corners& c) const {
    QORMathVector lever;
    for (int k = 0; k < 3; ++k) lever += Abs(Between(c[(k + 1) % 3], c[(k + 2) % 3])) * _points[c[k]].slack;
    const QORMathVector axes = RoundedAxes({c[0], c[1], c[2]});
    return IsWithin(NormalOf(c[0], c[1], c[2]),
                    {lever.y * axes.z + lever.z * axes.y, lever.z * axes.x + lever.x * axes.z,
                     lever.x * axes.y + lever.y * axes.x});
  }

  /// Returns true if four points lie in one plane.
  bool AreFlat(int a, int b, int c, int d) const {
    const QORMathVector extent = Abs(Between(a, b)) + Abs(Between(a, c)) + Abs(Between(a, d));
    if (extent.x == 0 || extent.y == 0 || extent.z == 0) return true;
    const QORMathVector base = NormalOf(a, b, c);
    const QORMathVector lever = Abs(NormalOf(b, c, d)) * _points[a].slack +
                                Abs(NormalOf(a, c, d)) * _points[b].slack +
                                Abs(NormalOf(a, b, d)) * _points[c].slack + Abs(base) * _points[d].slack;
    const double allowed = lever * RoundedAxes({a, b, c, d});
    if (allowed > 0) return std::fabs(base * Between(a, d)) <= allowed;
    return _arithmetic.Orientation3D(_points[a].position, _points[b].position, _points[c].position,
                                     _points[d].position) == 0;
  }

 private:
  static QORMathVector Abs(const QORMathVector& v) {
    return {std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)};
  }
  static bool IsWithin(const QORMathVector& v, const QORMathVector& bounds) {
    return std::fabs(v.x) <= bounds.x && std::fabs(v.y) <= bounds.y && std::fabs(v.z) <= bounds.z;
  }
  /// Returns a vector that is 1 along the axes in which any of these points was rounded, else 0.
  QORMathVector RoundedAxes(std::initializer_list<int> points) const {
    QORMathVector axes;
    for (int point : points)
      for (int axis = 0; axis < 3; ++axis) axes[axis] = std::max(axes[axis], _points[point].rounded[axis]);
    return axes;
  }

  std::vector<RoundedPoint> _points;
  double _scale;  ///< a power of 2 that brings the largest coordinate near 1
  QORPolyExactArithmetic _arithmetic{QORPolyExactArithmetic::Floating};
};

}  // namespace Poly::Boolean3D
