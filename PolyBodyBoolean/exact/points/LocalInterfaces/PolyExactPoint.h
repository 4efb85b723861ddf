#pragma once

#include "PolyExactCoordinates.h"
#include "QORMathPoint.h"
#include "QORPolyRefCounted.h"

namespace Poly::Exact {

/// A point that is never rounded before a decision: given by its coordinates (`UncachedExplicitPoint`), or by
/// the lines and planes that meet in it (`ImplicitPoint`). Points do not change, and any number of threads
/// may read one.
class Point : public QORPolyRefCounted {
 public:
  bool IsExplicit() const { return _isExplicit; }
  /// Whether the lines and planes meet in exactly one point. The coordinates of other points mean nothing.
  bool IsValid() const;

  /// The nearest double for each coordinate: equal points give equal positions, however they are defined.
  QORMathPoint GetApproximation() const;
  /// Bounds of the coordinates, at hand at no cost.
  IntervalCoordinates GetIntervalCoordinates() const;
  ExactCoordinates GetExactCoordinates() const;

 protected:
  explicit Point(bool isExplicit) : _isExplicit(isExplicit) {}

 private:
  const bool _isExplicit;
};

/// A point given by its coordinates. Short-lived ones may stand on the stack.
class UncachedExplicitPoint final : public Point {
 public:
  explicit UncachedExplicitPoint(const QORMathPoint& position) : Point(true), _position(position) {}
  const QORMathPoint& GetPosition() const { return _position; }

 private:
  QORMathPoint _position;
};

}  // namespace Poly::Exact
