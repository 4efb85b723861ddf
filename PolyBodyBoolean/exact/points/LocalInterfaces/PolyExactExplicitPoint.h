/*
 * Serves points given directly by input doubles: the position is already exact, so the exact,
 * filtered and interval forms are each built from it without arithmetic. The caching variant wraps
 * this same class.
 */
#pragma once

#include "PolyExactCachingPoint.h"

namespace Poly::Exact {

/// A point given by three doubles. Prints as "E " and its position.
class UncachedExplicitPoint : public Point {
 public:
  explicit UncachedExplicitPoint(const QORMathPoint& position) : _position(position) {
    // When all points of a predicate have the second flag set, `BoundedSignOf` skips the filter
    // and goes straight to intervals.
    _isExplicit = _hasIntervalsAtHand = true;
  }
  const QORMathPoint& GetPosition() const { return _position; }

  bool IsValid() const override { return true; }
  bool IsDefinedIn(const Plane& plane) const override;
  void AddToBox(QORMathBox& box) const override;
  QORMathPoint GetApproximation() const override { return _position; }
  zul::SharedPtr<Point> CreateCachedCopy() const override;
  void Print(std::ostream& out) const override;

  ExactCoordinates GetExactCoordinates() const override { return {_position.x, _position.y, _position.z}; }
  FilteredCoordinates GetFilteredCoordinates() const override {
    return {_position.x, _position.y, _position.z};
  }
  IntervalCoordinates GetIntervalCoordinates() const override {
    return {_position.x, _position.y, _position.z};
  }

 private:
  QORMathPoint _position;
};

using ExplicitPoint = CachingPoint<UncachedExplicitPoint>;

}  // namespace Poly::Exact
