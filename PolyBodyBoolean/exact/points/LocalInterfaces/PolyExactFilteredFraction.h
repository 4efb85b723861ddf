#pragma once

#include "PolyExactFilteredValue.h"

namespace Poly::Exact {

/// A quotient of two filtered values that is never divided out: the cheapest form of a coordinate.
struct FilteredFraction {
  FilteredValue numerator;
  FilteredValue denominator = 1.0;

  FilteredFraction() = default;
  FilteredFraction(double input) : numerator(input) {}
  FilteredFraction(const FilteredValue& numerator_, const FilteredValue& denominator_)
      : numerator(numerator_), denominator(denominator_) {}

  FilteredFraction operator+(const FilteredFraction& b) const {
    if (HasDenominatorOf(b)) return {numerator + b.numerator, denominator};
    return {b.denominator * numerator + denominator * b.numerator, denominator * b.denominator};
  }
  FilteredFraction operator-(const FilteredFraction& b) const {
    if (HasDenominatorOf(b)) return {numerator - b.numerator, denominator};
    return {b.denominator * numerator - denominator * b.numerator, denominator * b.denominator};
  }
  FilteredFraction operator*(const FilteredFraction& b) const {
    return {numerator * b.numerator, denominator * b.denominator};
  }

 private:
  /// Rounded denominators may look alike and yet differ, so only exact ones count as equal.
  bool HasDenominatorOf(const FilteredFraction& b) const {
    return denominator.count == 0 && b.denominator.count == 0 && denominator.value == b.denominator.value;
  }
};

/// +1 or -1 when the signs of both parts are certain, else -2; never 0.
inline int GetFilteredFractionSign(const FilteredFraction& x) {
  const int above = GetFilteredSign(x.numerator), below = GetFilteredSign(x.denominator);
  return above == -2 || below == -2 ? -2 : above * below;
}

}  // namespace Poly::Exact
