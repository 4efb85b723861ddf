#pragma once

#include <utility>

#include "QORExpFloatRingExtension.h"

namespace Poly::Exact {

/// An exact quotient. It is never reduced, and its denominator may be negative. A default-built one is
/// undetermined, and so is all that is computed from it.
struct Fraction {
  QORExpFloatRingExtension numerator, denominator;

  Fraction() = default;
  Fraction(double input) : numerator(input), denominator(1.0) {}
  Fraction(QORExpFloatRingExtension numerator_, QORExpFloatRingExtension denominator_)
      : numerator(std::move(numerator_)), denominator(std::move(denominator_)) {}

  /// -1, 0 or +1; -2 when it is undetermined.
  int GetSign() const {
    return numerator.sign == -2 || denominator.sign == -2 ? -2 : numerator.sign * denominator.sign;
  }
  /// The nearest double, also where both parts are far outside the range of doubles. Not a number when the
  /// fraction is undetermined or its denominator is 0.
  double Estimate() const;

  /// Sums and differences keep a denominator that both have.
  Fraction operator+(const Fraction& b) const;
  Fraction operator-(const Fraction& b) const;
  Fraction operator*(const Fraction& b) const;
  Fraction& operator+=(const Fraction& b) { return *this = *this + b; }
  Fraction& operator-=(const Fraction& b) { return *this = *this - b; }
};

}  // namespace Poly::Exact
