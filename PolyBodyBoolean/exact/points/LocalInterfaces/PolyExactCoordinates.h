#pragma once

#include "QORExpFloatRingExtension.h"
#include "QORExpInterval.h"

namespace Poly::Exact {

/// Bounds of the three coordinates of a point.
struct IntervalCoordinates {
  QORExpInterval at[3];
};

/// The point (at[0], at[1], at[2]) / weight, exactly. The weight is positive; it is 0 when there is no such
/// point.
struct ExactCoordinates {
  QORExpFloatRingExtension at[3];
  QORExpFloatRingExtension weight;

  bool HasUnitWeight() const {
    return weight.exponent == 0 && weight.digits.size() == 1 && weight.digits[0] == 1;
  }
};

/// a - b along one axis. Between exact coordinates it is multiplied by the weights of both points, which
/// changes no sign of an expression that uses each point alike in all of its terms.
inline QORExpInterval Difference(const IntervalCoordinates& a, const IntervalCoordinates& b, int axis) {
  return a.at[axis] - b.at[axis];
}
inline QORExpFloatRingExtension Difference(const ExactCoordinates& a, const ExactCoordinates& b, int axis) {
  return (b.HasUnitWeight() ? a.at[axis] : a.at[axis] * b.weight) -
         (a.HasUnitWeight() ? b.at[axis] : b.at[axis] * a.weight);
}

}  // namespace Poly::Exact
