/*
 * Answers queries about a point according to _isExplicit: an explicit point is read from its
 * stored position, and any other is cast to ImplicitPoint, which does the work.
 */
#include "PolyExactPoint.h"

#include "PolyExactImplicitPoint.h"

namespace Poly::Exact {

namespace {

// The cast is unchecked, so callers test _isExplicit first.
const QORMathPoint& PositionOf(const Point& point) {
  return static_cast<const UncachedExplicitPoint&>(point).GetPosition();
}
const ImplicitPoint& Implicit(const Point& point) { return static_cast<const ImplicitPoint&>(point); }

}  // namespace

bool Point::IsValid() const { return _isExplicit || Implicit(*this).IsValid(); }

QORMathPoint Point::GetApproximation() const {
  return _isExplicit ? PositionOf(*this) : Implicit(*this).GetApproximation();
}

IntervalCoordinates Point::GetIntervalCoordinates() const {
  if (!_isExplicit) return Implicit(*this).GetIntervalCoordinates();
  const QORMathPoint& p = PositionOf(*this);
  return {{p.x, p.y, p.z}};
}

ExactCoordinates Point::GetExactCoordinates() const {
  if (!_isExplicit) return Implicit(*this).GetExactCoordinates();
  const QORMathPoint& p = PositionOf(*this);
  // Stored doubles are exact as they stand, so they pass over unrounded.
  return {{p.x, p.y, p.z}, 1.0};
}

}  // namespace Poly::Exact
