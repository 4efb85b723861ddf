/*
 * Constructs the point where a segment meets another segment or the plane of a triangle. Both
 * overloads first sort their input points, so that the same geometry given in another order passes
 * through the same arithmetic and yields the same point. They then try doubles and turn to exact
 * numbers only if the divisor is too small to rely on. An exact divisor of zero returns E_FAIL and
 * leaves the point untouched.
 */
#include "QORPolyConstruction.h"

#include <algorithm>
#include <tuple>

#include "QORExpFloatRingExtension.h"

namespace {

/// A vector of exact numbers.
struct ExactVector {
  QORExpFloatRingExtension x, y, z;

  // The vector from q to p, the reverse of the usual reading; the differences are formed in exact
  // numbers and not in doubles.
  ExactVector(const QORMathPoint& p, const QORMathPoint& q)
      : x(QORExpFloatRingExtension(p.x) - q.x),
        y(QORExpFloatRingExtension(p.y) - q.y),
        z(QORExpFloatRingExtension(p.z) - q.z) {}
  ExactVector(QORExpFloatRingExtension x_, QORExpFloatRingExtension y_, QORExpFloatRingExtension z_)
      : x(std::move(x_)), y(std::move(y_)), z(std::move(z_)) {}
  ExactVector operator^(const ExactVector& v) const {
    return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
  }
  QORExpFloatRingExtension operator*(const ExactVector& v) const { return x * v.x + y * v.y + z * v.z; }
};

bool IsLess(const QORMathPoint& p, const QORMathPoint& q) {
  return std::tie(p.x, p.y, p.z) < std::tie(q.x, q.y, q.z);
}

// Where a segment from p to q is cut, as a fraction of it, is a quotient of two determinants. Below this
// part of what the lower one could be at most, rounding would show in the point.
constexpr double Flat = 1e-5;

HRESULT PointBetween(const QORMathPoint& p, const QORMathPoint& q, double fraction, QORMathPoint& point) {
  // A cut beyond the segment is moved to its nearer end and still reported as success.
  point = p + (q - p) * std::clamp(fraction, 0.0, 1.0);
  return S_OK;
}

}  // namespace

HRESULT QORPolyConstruction::ConstructIntersection(const QORMathPoint& a0, const QORMathPoint& a1,
                                                   const QORMathPoint& b0, const QORMathPoint& b1,
                                                   QORMathPoint& point) {
  const QORMathPoint* p[4] = {&a0, &a1, &b0, &b1};
  const auto less = [](const QORMathPoint* x, const QORMathPoint* y) { return IsLess(*x, *y); };
  if (less(p[1], p[0])) std::swap(p[0], p[1]);
  if (less(p[3], p[2])) std::swap(p[2], p[3]);
  // The segment with the lower start comes first, and the ends decide if the starts coincide. The
  // point is later measured along this first segment.
  if (less(p[2], p[0]) || (*p[2] == *p[0] && less(p[3], p[1]))) std::swap(p[0], p[2]), std::swap(p[1], p[3]);

  const QORMathVector a = *p[1] - *p[0], b = *p[3] - *p[2], normal = a ^ b;
  const double square = normal.SquareNorm();
  // Compares the squared sine of the angle between the segments. For (0,0,0)-(4,0,0) and
  // (1,-1,0)-(1,1,0) the normal is (0,0,8), the fraction 16 / 64 = 0.25 and the point (1,0,0). A
  // segment without length fails the test and ends in E_FAIL below.
  if (square > Flat * Flat * a.SquareNorm() * b.SquareNorm())
    return PointBetween(*p[0], *p[1], ((*p[2] - *p[0]) ^ b) * normal / square, point);

  const ExactVector exactA(*p[1], *p[0]), exactB(*p[3], *p[2]), exactNormal = exactA ^ exactB;
  const QORExpFloatRingExtension exactSquare = exactNormal * exactNormal;
  if (exactSquare.sign == 0) return E_FAIL;
  const QORExpFloatRingExtension along = (ExactVector(*p[2], *p[0]) ^ exactB) * exactNormal;
  return PointBetween(*p[0], *p[1], QORExpFloatRingExtension::Quotient(along, exactSquare), point);
}

HRESULT QORPolyConstruction::ConstructIntersection(const QORMathPoint& start, const QORMathPoint& end,
                                                   const QORMathPoint& t0, const QORMathPoint& t1,
                                                   const QORMathPoint& t2, QORMathPoint& point) {
  const auto& [p, q] = std::minmax(start, end, IsLess);
  const QORMathPoint* t[3] = {&t0, &t1, &t2};
  std::sort(t, t + 3, [](const QORMathPoint* x, const QORMathPoint* y) { return IsLess(*x, *y); });

  const QORMathVector u = *t[1] - *t[0], v = *t[2] - *t[0], way = q - p, gap = *t[0] - p, normal = u ^ v;
  const double climb = way * normal;
  // The gap enters the limit because the rounding of the numerator grows with the distance from p
  // to the triangle. Sorting may flip the normal, but that changes the sign of both numerator and
  // divisor. Whether the point lies inside the triangle is not checked.
  if (std::abs(climb) > Flat * (way.Norm() + gap.Norm()) * u.Norm() * v.Norm())
    return PointBetween(p, q, gap * normal / climb, point);

  const ExactVector exactNormal = ExactVector(*t[1], *t[0]) ^ ExactVector(*t[2], *t[0]);
  const QORExpFloatRingExtension exactClimb = ExactVector(q, p) * exactNormal;
  if (exactClimb.sign == 0) return E_FAIL;
  const QORExpFloatRingExtension height = ExactVector(*t[0], p) * exactNormal;
  return PointBetween(p, q, QORExpFloatRingExtension::Quotient(height, exactClimb), point);
}
