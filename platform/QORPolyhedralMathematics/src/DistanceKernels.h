#pragma once

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>

#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyMathGeoDistanceUtil.h"

/// Closest points of two elements. Every kind of straight curve is one thing here, a line with two limits.
namespace DistanceKernels {

using Util = QORPolyMathGeoDistanceUtil;
using Point = QORMathPoint;
using Vector = QORMathVector;
using Element = Util::Element;
using Points = Util::Points;

constexpr double Infinite = std::numeric_limits<double>::infinity();
/// Below this sine two directions count as parallel: what is left of their cross product is mostly rounding.
constexpr double ParallelSine = 1e-11;

inline bool AreParallel(const Vector& cross, const Vector& u, const Vector& v) {
  return !(cross.SquareNorm() > ParallelSine * ParallelSine * u.SquareNorm() * v.SquareNorm());
}

struct Closest {
  double square = Infinite;
  Points at;

  void Take(const Point& p, const Point& q) {
    const double candidate = p.SquareDistanceTo(q);
    if (candidate < square) square = candidate, at = {p, q};
  }
  void Take(const Closest& other) {
    if (other.square < square) *this = other;
  }
  static Closest Common(const Point& p) { return {0.0, {p, p}}; }
  Closest Swapped() const { return {square, {at.second, at.first}}; }
};

/// A point, segment, half-line or line: start + t * direction with t from low to high.
struct Linear {
  Point start, end;
  Vector direction;
  double low = 0, high = 0;

  Linear(const Point& start_, const Point& end_, double low_ = 0, double high_ = 1)
      : start(start_), end(end_), direction(end_ - start_), low(low_), high(high_) {}
  explicit Linear(const Element& e)
      : Linear(*e.corners[0], *e.corners[1], e.kind == Element::IsLine ? -Infinite : 0,
               e.kind == Element::IsHalfLine || e.kind == Element::IsLine ? Infinite : 1) {}

  bool IsBounded() const { return high != Infinite; }
  Point At(double t) const { return t == 0 ? start : t == 1 ? end : start + direction * t; }
  double Clamp(double t) const { return std::clamp(t, low, high); }
  double ClosestTo(const Point& p) const {
    const double square = direction.SquareNorm();
    return Clamp(square > 0 ? (p - start) * direction / square : 0.0);
  }
  /// Calls f for each end, and for the start of a line, which has none.
  template <class F>
  void ForEachEnd(const F& f) const {
    f(0.0);
    if (IsBounded()) f(1.0);
  }
};

/// Parameters of the closest points. The cross product keeps its precision when the directions nearly agree.
std::pair<double, double> ClosestParameters(const Linear& a, const Linear& b);

struct Plane {
  Vector normal;
  double offset;

  explicit Plane(const Element& e) : normal(*e.normal), offset(e.offset) {}
  /// In units of the normal's length.
  double Height(const Point& p) const { return normal * p.ToVector() - offset; }
  Point Foot(const Point& p) const { return p - normal * (Height(p) / normal.SquareNorm()); }
};

using Corners = const Point* const (&)[3];

inline Vector NormalOf(Corners triangle) {
  return QORPolyComputeTriangleNormal(*triangle[0], *triangle[1], *triangle[2]);
}

/// The closest point of a triangle when it lies inside and not on the border.
std::optional<Util::TrianglePoint> FootInside(const Point& p, Corners triangle);

Closest Between(const Element& a, const Element& b);

}  // namespace DistanceKernels
