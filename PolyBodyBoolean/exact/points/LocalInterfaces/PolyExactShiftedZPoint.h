#pragma once

#include "PolyExactTaggedExplicitPoint.h"

namespace Poly::Exact {

/// A point that lies exactly `shift` below another one along z. It serves the predicates only: it has no box
/// and no approximation. The implicit point behind the other one, if there is one, must outlive it.
class ShiftedZPoint final : public Point {
 public:
  ShiftedZPoint(const TaggedExplicitPoint& inner, double shift) : _inner(inner), _shift(shift) {}

  bool IsValid() const override { return true; }
  void AddToBox(QORMathBox&) const override {}
  QORMathPoint GetApproximation() const override { return {}; }
  zul::SharedPtr<Point> CreateCachedCopy() const override { return nullptr; }
  void Print(std::ostream& out) const override;

  ExactCoordinates GetExactCoordinates() const override;
  FilteredCoordinates GetFilteredCoordinates() const override;
  IntervalCoordinates GetIntervalCoordinates() const override;

 private:
  TaggedExplicitPoint _inner;
  double _shift;
  mutable CoordinateCache _cache;
};

zul::SharedPtr<Point> CreateShiftedZPoint(const TaggedExplicitPoint& inner, double shift);  // spare

}  // namespace Poly::Exact
