#include "IntersectionWeights.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "QORExpFloatRingExtension.h"
#include "TriangleElements.h"

// Weights are ratios of determinants that all have one sign. The determinants are computed in pairs of
// doubles, and as exact numbers where that is not enough, so that a grazing crossing is placed as well as a
// steep one.

namespace {

using Point = QORMathPoint;
using Corners = const Point* const (&)[3];
using Exact = QORExpFloatRingExtension;
using Kind = QORPolyIntersectionPoint::Kind;
using TriangleElements::Next;
using TriangleElements::Previous;

/// About 100 bits as the sum of two doubles, with the size of all terms that went into it.
struct Wide {
  double high = 0, low = 0, magnitude = 0;

  Wide() = default;
  Wide(double value) : high(value), magnitude(std::fabs(value)) {}
  Wide(double high_, double low_, double magnitude_) : high(high_), low(low_), magnitude(magnitude_) {}

  /// Knuth's two-sum: the rounded sum and its error.
  static Wide Sum(double a, double b, double magnitude) {
    const double sum = a + b, fromB = sum - a;
    return {sum, (a - (sum - fromB)) + (b - fromB), magnitude};
  }
  Wide operator+(const Wide& b) const {
    const Wide sum = Sum(high, b.high, 0);
    return Sum(sum.high, sum.low + (low + b.low), magnitude + b.magnitude);
  }
  Wide operator-(const Wide& b) const { return *this + Wide(-b.high, -b.low, b.magnitude); }
  Wide operator*(const Wide& b) const {
    const double product = high * b.high;
    const double rest = std::fma(high, b.high, -product) + (high * b.low + low * b.high);
    return Sum(product, rest, magnitude * b.magnitude);
  }
  /// Returns true if `high` is right to its last places: no deep cancellation, no underflow, no overflow.
  bool IsPrecise() const {
    return std::fabs(high) > 1e-13 * magnitude && magnitude > 1e-200 && magnitude < 1e200;
  }
};

Wide Difference(Wide*, double a, double b) { return Wide::Sum(a, -b, std::fabs(a - b)); }
Exact Difference(Exact*, double a, double b) { return Exact(a) - Exact(b); }

template <class Number>
using NumberVector = std::array<Number, 3>;

template <class Number>
NumberVector<Number> Between(const Point& from, const Point& to) {
  Number* const kind = nullptr;
  return {Difference(kind, to.x, from.x), Difference(kind, to.y, from.y), Difference(kind, to.z, from.z)};
}

/// One component of u x v.
template <class Number>
Number Cross(const NumberVector<Number>& u, const NumberVector<Number>& v, int axis) {
  return u[Next(axis)] * v[Previous(axis)] - u[Previous(axis)] * v[Next(axis)];
}

/// Six times the volume of the tetrahedron.
template <class Number>
Number Volume(const Point& a, const Point& b, const Point& c, const Point& d) {
  const auto u = Between<Number>(a, b), v = Between<Number>(a, c), w = Between<Number>(a, d);
  return Cross(u, v, 0) * w[0] + Cross(u, v, 1) * w[1] + Cross(u, v, 2) * w[2];
}

/// Twice the area of the triangle, seen along an axis.
template <class Number>
Number Area(const Point& a, const Point& b, const Point& c, int axis) {
  return Cross(Between<Number>(a, b), Between<Number>(a, c), axis);
}

/// Returns the shares that `Count` terms of one sign have in their sum; `term<Number>(k)` gives each.
template <int Count, class Term>
std::array<double, Count> Shares(const Term& term) {
  std::array<double, Count> shares;
  std::array<Wide, Count> wide;
  Wide sum;
  bool isPrecise = true;
  for (int k = 0; k < Count; ++k) {
    wide[k] = term.template operator()<Wide>(k);
    isPrecise = isPrecise && wide[k].IsPrecise();
    sum = sum + wide[k];
  }
  if (isPrecise) {
    for (int k = 0; k < Count; ++k) {
      const double rough = wide[k].high / sum.high;
      shares[k] = rough + (wide[k] - sum * Wide(rough)).high / sum.high;
    }
    return shares;
  }
  std::array<Exact, Count> exact;
  Exact exactSum(0.0);
  for (int k = 0; k < Count; ++k) {
    exact[k] = term.template operator()<Exact>(k);
    exactSum = exactSum + exact[k];
  }
  for (int k = 0; k < Count; ++k) shares[k] = Exact::Quotient(exact[k], exactSum);
  return shares;
}

/// An axis along which a, b, c keep an area; they must not lie on one line.
int AxisAcross(const QORPolyExactArithmetic& arithmetic, const Point& a, const Point& b, const Point& c) {
  return TriangleElements::TurnsInPlane(arithmetic, {&a, &b, &c}).GetAxis();
}

/// The weights of p and q in the point where their edge meets an element of the other triangle.
std::array<double, 2> WeightsOnEdge(const QORPolyExactArithmetic& arithmetic, const Point& p, const Point& q,
                                    Corners other, int kind, int number) {
  const Point &r = *other[number], &s = *other[Next(number)];
  if (kind == Kind::Corner) {
    const QORMathVector along = q - p;
    int axis = std::fabs(along.x) > std::fabs(along.y) ? 0 : 1;
    if (std::fabs(along.z) > std::fabs(along[axis])) axis = 2;
    return Shares<2>(
        [&]<class Number>(int k) { return (k == 0 ? Between<Number>(r, q) : Between<Number>(p, r))[axis]; });
  }
  if (kind == Kind::Edge) {
    const int axis = AxisAcross(arithmetic, r, s, p);
    return Shares<2>([&]<class Number>(int k) {
      return k == 0 ? Area<Number>(r, s, q, axis) : Area<Number>(s, r, p, axis);
    });
  }
  const Point& t = *other[Previous(number)];
  return Shares<2>(
      [&]<class Number>(int k) { return k == 0 ? Volume<Number>(r, s, t, q) : Volume<Number>(s, r, t, p); });
}

/// The weights of a triangle's corners in the point inside it where a corner or an edge of the other one
/// lies.
std::array<double, 3> WeightsInside(const QORPolyExactArithmetic& arithmetic, Corners own, Corners other,
                                    int kind, int number) {
  const Point &p = *other[number], &q = *other[Next(number)];
  if (kind == Kind::Edge)
    return Shares<3>(
        [&]<class Number>(int k) { return Volume<Number>(p, q, *own[Next(k)], *own[Previous(k)]); });
  const int axis = AxisAcross(arithmetic, *own[0], *own[1], *own[2]);
  return Shares<3>(
      [&]<class Number>(int k) { return Area<Number>(p, *own[Next(k)], *own[Previous(k)], axis); });
}

void FillSide(const QORPolyExactArithmetic& arithmetic, Corners own, Corners other, int side,
              QORPolyIntersectionPoint point, double weights[3]) {
  std::fill_n(weights, 3, 0.0);
  const int k = point.GetNumber(side);
  const int otherKind = point.GetKind(1 - side), otherNumber = point.GetNumber(1 - side);
  if (point.GetKind(side) == Kind::Corner) {
    weights[k] = 1;
  } else if (point.GetKind(side) == Kind::Edge) {
    const auto onEdge = WeightsOnEdge(arithmetic, *own[k], *own[Next(k)], other, otherKind, otherNumber);
    weights[k] = onEdge[0];
    weights[Next(k)] = onEdge[1];
  } else {
    const auto inside = WeightsInside(arithmetic, own, other, otherKind, otherNumber);
    std::copy(inside.begin(), inside.end(), weights);
  }
}

}  // namespace

void ComputeIntersectionWeights(const QORPolyExactArithmetic& arithmetic, Corners a, Corners b,
                                QORPolyIntersectionPoint point, double weights[2][3]) {
  FillSide(arithmetic, a, b, 0, point, weights[0]);
  FillSide(arithmetic, b, a, 1, point, weights[1]);
}
