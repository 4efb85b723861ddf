/*
 * Gives the coordinates of a point that lies a fixed distance below an inner one, as exact,
 * filtered and interval numbers. Each getter hands _cache a function that asks the inner point and
 * lowers the answer.
 */
#include "PolyExactShiftedZPoint.h"

#include <ostream>

namespace Poly::Exact {

namespace {

template <class Number>
std::array<Number, 3> Lowered(std::array<Number, 3> coordinates, double shift) {
  // The shift becomes a Number before subtracting, so the difference is formed in that arithmetic;
  // z = 5 with shift 2 gives 3.
  coordinates[2] = coordinates[2] - Number(shift);
  return coordinates;
}

}  // namespace

void ShiftedZPoint::Print(std::ostream& out) const {
  out << " ShiftedZ:";
  _inner.Get().Print(out);
  out << " , z=" << _shift;
}

ExactCoordinates ShiftedZPoint::GetExactCoordinates() const {
  return _cache.GetExact([this] { return Lowered(_inner.Get().GetExactCoordinates(), _shift); });
}

FilteredCoordinates ShiftedZPoint::GetFilteredCoordinates() const {
  return _cache.GetFiltered([this] { return Lowered(_inner.Get().GetFilteredCoordinates(), _shift); });
}

IntervalCoordinates ShiftedZPoint::GetIntervalCoordinates() const {
  return _cache.GetInterval([this] { return Lowered(_inner.Get().GetIntervalCoordinates(), _shift); });
}

zul::SharedPtr<Point> CreateShiftedZPoint(const TaggedExplicitPoint& inner, double shift) {
  return zul::SharedPtr<Point>::Attach(new ShiftedZPoint(inner, shift));
}

}  // namespace Poly::Exact
