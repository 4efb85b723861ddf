#pragma once

#include "PolyExactExplicitPoint.h"
#include "PolyExceptionHR.h"

namespace Poly::Exact {

/// The sign by the filter or by intervals; -2 if neither is certain.
template <class Expression, class... Points>
int BoundedSignOf(const Expression& expression, const Points&... points) {
  int sign = -2;
  if (!(points.HasIntervalsAtHand() && ...))
    sign = GetFilteredFractionSign(expression(points.GetFilteredCoordinates()...));
  return sign == -2 ? GetIntervalSign(expression(points.GetIntervalCoordinates()...)) : sign;
}

/// The sign of exact fractions. Throws E_FAIL when the exact coordinates of a point are undetermined.
template <class Expression, class... Points>
int FractionSignOf(const Expression& expression, const Points&... points) {
  const int sign = expression(points.GetExactCoordinates()...).GetSign();
  if (sign == -2) ThrowExceptionHR(E_FAIL);
  return sign;
}

/// Exact sign of an expression in the coordinates of points, written once for all three forms:
///
///     SignOf([](const auto& a, const auto& b) { return (a[0] - b[0]) * (a[1] - b[1]); }, p, q)
///
/// The filter comes first, then intervals, then exact fractions; the first that is certain answers. Throws
/// as `FractionSignOf` does.
template <class Expression, class... Points>
int SignOf(const Expression& expression, const Points&... points) {
  const int sign = BoundedSignOf(expression, points...);
  return sign == -2 ? FractionSignOf(expression, points...) : sign;
}

/// Sign of a - b along an axis: 0, 1, 2 for x, y, z.
int CompareAlongAxis(int axis, const Point& a, const Point& b);
inline int CompareAlongX(const Point& a, const Point& b) { return CompareAlongAxis(0, a, b); }
inline int CompareAlongY(const Point& a, const Point& b) { return CompareAlongAxis(1, a, b); }
inline int CompareAlongZ(const Point& a, const Point& b) { return CompareAlongAxis(2, a, b); }
/// By x, then y, then z; 0 exactly for equal points.
int Compare(const Point& a, const Point& b);

/// +1 when a, b, c turn counter-clockwise in the plane of the two named axes, the first one to the right.
int Orient2DXY(const Point& a, const Point& b, const Point& c);
int Orient2DXZ(const Point& a, const Point& b, const Point& c);
int Orient2DYZ(const Point& a, const Point& b, const Point& c);

/// Sign of the determinant with rows a - d, b - d, c - d: -1 when d lies on the side to which (b-a)x(c-a)
/// points, the opposite of `QORPolyExactArithmetic::Orientation3D`.
int Orient3D(const Point& a, const Point& b, const Point& c, const Point& d);

}  // namespace Poly::Exact
