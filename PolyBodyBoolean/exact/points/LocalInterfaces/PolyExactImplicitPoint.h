#pragma once

#include <atomic>
#include <cstdint>
#include <initializer_list>

#include "PolyExactPoint.h"

namespace Poly::Exact {

/// A point known by what meets in it. It keeps bounds of its coordinates; the exact ones are computed when a
/// decision first needs them, and kept.
class ImplicitPoint : public Point {
 public:
  ~ImplicitPoint() override { delete[] _exact.load(std::memory_order_relaxed); }

  const IntervalCoordinates& GetIntervalCoordinates() const { return _interval; }
  ExactCoordinates GetExactCoordinates() const;
  bool IsValid() const;
  QORMathPoint GetApproximation() const;

 protected:
  ImplicitPoint() : Point(false) {}

  /// The point as origin + offset / weight, in intervals or in exact numbers.
  template <class Number>
  struct Offset {
    QORMathPoint origin;
    Number along[3];
    Number weight;
  };
  /// Every kind calls this in its constructor.
  void SetInterval(const Offset<QORExpInterval>& offset);
  /// A line or plane on which a coordinate is constant gives it without any rounding.
  void SetKnownCoordinates(std::initializer_list<QORMathPoint> pointsOfLineOrPlane);

  virtual Offset<QORExpFloatRingExtension> ComputeExactOffset() const = 0;

 private:
  ExactCoordinates ComputeExactCoordinates() const;

  IntervalCoordinates _interval;
  /// The exact coordinates, packed because there may be millions of points. Null until somebody needs them.
  mutable std::atomic<const std::uint64_t*> _exact{nullptr};
};

/// Where the line through a and b meets the line through c and d; the four points lie in one plane.
class LineLinePoint final : public ImplicitPoint {
 public:
  LineLinePoint(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, const QORMathPoint& d);

 private:
  template <class Number>
  Offset<Number> Compute() const;
  Offset<QORExpFloatRingExtension> ComputeExactOffset() const override;

  QORMathPoint _a, _b, _c, _d;
  int _axis;  ///< the lines are not parallel when seen along this axis, if along any
};

/// Where the line through p and q meets the plane through r, s and t.
class LinePlanePoint final : public ImplicitPoint {
 public:
  LinePlanePoint(const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r, const QORMathPoint& s,
                 const QORMathPoint& t);

 private:
  template <class Number>
  Offset<Number> Compute() const;
  Offset<QORExpFloatRingExtension> ComputeExactOffset() const override;

  QORMathPoint _p, _q, _plane[3];
};

/// Where three planes meet, each given by three points.
class ThreePlanesPoint final : public ImplicitPoint {
 public:
  ThreePlanesPoint(const QORMathPoint first[3], const QORMathPoint second[3], const QORMathPoint third[3]);

 private:
  template <class Number>
  Offset<Number> Compute() const;
  Offset<QORExpFloatRingExtension> ComputeExactOffset() const override;

  QORMathPoint _planes[3][3];
};

}  // namespace Poly::Exact
