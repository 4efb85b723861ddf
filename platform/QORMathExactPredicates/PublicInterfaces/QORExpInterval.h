#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "QORExport.h"

/// Two bounds with an exact value between them. Every operation gives bounds of the exact result, whatever
/// the thread's rounding mode: each computed bound moves outwards by more than its rounding error. Results
/// that are exactly 0 (a factor 0, a difference of equal numbers) stay [0, 0], so they count as decided.
/// Where numbers become too large for a double, or a divisor may be 0, the result is `Unknown`. The order of
/// the bounds is never checked.
struct QOR_EXPORT QORExpInterval {
  double lower = 0, upper = 0;

  constexpr QORExpInterval() = default;
  constexpr QORExpInterval(double value) : lower(value), upper(value) {}
  constexpr QORExpInterval(double lower_, double upper_) : lower(lower_), upper(upper_) {}
  static constexpr QORExpInterval Unknown() { return {-INFINITY, INFINITY}; }

  QORExpInterval& operator+=(const QORExpInterval& b) {
    return *this = Widened(lower + b.lower, upper + b.upper, 0.0);
  }
  QORExpInterval& operator-=(const QORExpInterval& b) {
    return *this = Widened(lower - b.upper, upper - b.lower, 0.0);
  }
  QORExpInterval& operator*=(const QORExpInterval& b) {
    if (IsZero() || b.IsZero()) return *this = QORExpInterval();
    const double ll = lower * b.lower, lu = lower * b.upper, ul = upper * b.lower, uu = upper * b.upper;
    // 0 times infinity is no number, and a minimum may pass over that.
    if (!(std::fabs(ll) + std::fabs(lu) + std::fabs(ul) + std::fabs(uu) < Large)) return *this = Unknown();
    return *this = Widened(std::min(std::min(ll, lu), std::min(ul, uu)),
                           std::max(std::max(ll, lu), std::max(ul, uu)), DBL_MIN);
  }
  QORExpInterval& operator/=(const QORExpInterval& b) {
    if (!(b.lower > 0 || b.upper < 0)) return *this = Unknown();
    return *this *= Widened(1.0 / b.upper, 1.0 / b.lower, DBL_MIN);
  }

  constexpr bool IsZero() const { return lower == 0 && upper == 0; }

 private:
  /// Some modes round an overflow down to the largest double, so larger numbers than this are not trusted.
  static constexpr double Large = 0x1p1022;

  /// `underflow` covers what a product or quotient may lose near 0; sums lose nothing there.
  static QORExpInterval Widened(double lower, double upper, double underflow) {
    constexpr double twoUnits = 2 * DBL_EPSILON;
    const double below = std::fabs(lower), above = std::fabs(upper);
    if (!(below + above < Large)) return Unknown();
    return {lower - (below * twoUnits + underflow), upper + (above * twoUnits + underflow)};
  }
};

inline QORExpInterval operator+(QORExpInterval a, const QORExpInterval& b) { return a += b; }
inline QORExpInterval operator-(QORExpInterval a, const QORExpInterval& b) { return a -= b; }
inline QORExpInterval operator*(QORExpInterval a, const QORExpInterval& b) { return a *= b; }
inline QORExpInterval operator/(QORExpInterval a, const QORExpInterval& b) { return a /= b; }
