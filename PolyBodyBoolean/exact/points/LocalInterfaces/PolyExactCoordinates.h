#pragma once

#include <array>

#include "PolyExactFilteredFraction.h"
#include "PolyExactFraction.h"
#include "QORExpSignOf.h"

namespace Poly::Exact {

/// The coordinates x, y, z of a point in the three forms, by rising cost. All three kinds of number can be
/// made from a double and have +, - and *, so an expression is written once for all of them.
using FilteredCoordinates = std::array<FilteredFraction, 3>;
using IntervalCoordinates = std::array<QORExpInterval, 3>;
using ExactCoordinates = std::array<Fraction, 3>;

/// -1, 0 or +1 when the bounds decide the sign, else -2.
constexpr int GetIntervalSign(const QORExpInterval& x) { return QORExpIntervalSign(x); }

}  // namespace Poly::Exact
