#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "QORExport.h"

/// Two bounds with an exact value between them. Every operation gives bounds of the exact result, whatever
/// the thread's rounding mode: each computed bound moves outwards by more than its rounding error. Results
/// that are exactly 0 (a factor 0, a difference of equal numbers) stay [0, 0], so they count as decided. The
/// order of the bounds is never checked; an infinite bound means that nothing is known on that side.
struct QOR_EXPORT QORExpInterval {
  double lower = 0, upper = 0;

  constexpr QORExpInterval() = default;
  constexpr QORExpInterval(double value) : lower(value), upper(value) {}
  constexpr QORExpInterval(double lower_, double upper_) : lower(lower_), upper(upper_) {}

  QORExpInterval& operator+=(const QORExpInterval& b) {
    return *this = Widened(lower + b.lower, upper + b.upper, 0.0);
  }
  QORExpInterval& operator-=(const QORExpInterval& b) {
    return *this = Widened(lower - b.upper, upper - b.lower, 0.0);
  }
  QORExpInterval& operator*=(const QORExpInterval& b) {
    if (IsZero() || b.IsZero()) return *this = QORExpInterval();
    const double ll = Product(lower, b.lower), lu = Product(lower, b.upper);
    const double ul = Product(upper, b.lower), uu = Product(upper, b.upper);
    return *this = Widened(std::min(std::min(ll, lu), std::min(ul, uu)),
                           std::max(std::max(ll, lu), std::max(ul, uu)), DBL_MIN);
  }
  QORExpInterval& operator/=(const QORExpInterval& b) {
    if (!(b.lower > 0 || b.upper < 0)) return *this = QORExpInterval(-INFINITY, INFINITY);
    if (IsZero()) return *this;
    // By way of the reciprocal, so that no quotient of two infinite bounds can arise.
    return *this *= Widened(1.0 / b.upper, 1.0 / b.lower, DBL_MIN);
  }

  constexpr bool IsZero() const { return lower == 0 && upper == 0; }

 private:
  /// An unknown finite number times 0 is 0, also where the bound of that number is infinite.
  static double Product(double a, double b) { return a == 0 || b == 0 ? 0.0 : a * b; }

  /// `underflow` covers what a product or quotient may lose near 0; sums lose nothing there.
  static QORExpInterval Widened(double lower, double upper, double underflow) {
    constexpr double twoUnits = 2 * DBL_EPSILON;
    // From here on an overflow, which some modes round down to the largest double, may hide in a bound.
    constexpr double large = 0x1p1023;
    lower = std::min(lower, large);
    upper = std::max(upper, -large);
    return {lower > -large ? lower - (std::fabs(lower) * twoUnits + underflow) : -INFINITY,
            upper < large ? upper + (std::fabs(upper) * twoUnits + underflow) : INFINITY};
  }
};

inline QORExpInterval operator+(QORExpInterval a, const QORExpInterval& b) { return a += b; }
inline QORExpInterval operator-(QORExpInterval a, const QORExpInterval& b) { return a -= b; }
inline QORExpInterval operator*(QORExpInterval a, const QORExpInterval& b) { return a *= b; }
inline QORExpInterval operator/(QORExpInterval a, const QORExpInterval& b) { return a /= b; }
