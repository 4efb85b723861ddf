#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdint>

namespace Poly::Exact {

/// An expression evaluated in plain doubles, with what it takes to bound its error: the exact value lies
/// within `count` roundings of a number as large as `magnitude`. That holds in every rounding mode and where
/// products underflow; where anything comes near an overflow, the magnitude is infinite.
struct FilteredValue {
  double value = 0;
  double magnitude = 0;     ///< the same expression with all terms taken positive
  std::uint32_t count = 0;  ///< roundings that add up in the value; 0: it is exact

  FilteredValue() = default;
  FilteredValue(double input) : value(input), magnitude(std::fabs(input)) {}
  /// Some modes round an overflow down to the largest double, so the largest magnitudes are not trusted.
  FilteredValue(double value_, double magnitude_, std::uint32_t count_)
      : value(value_), magnitude(magnitude_ < 0x1p1022 ? magnitude_ : INFINITY), count(count_) {}
};

inline FilteredValue operator+(const FilteredValue& a, const FilteredValue& b) {
  return {a.value + b.value, a.magnitude + b.magnitude, std::max(a.count, b.count) + 1};
}
inline FilteredValue operator-(const FilteredValue& a, const FilteredValue& b) {
  return {a.value - b.value, a.magnitude + b.magnitude, std::max(a.count, b.count) + 1};
}
inline FilteredValue operator*(const FilteredValue& a, const FilteredValue& b) {
  // An underflow loses at most one rounding of the smallest normal double, which a later factor may enlarge.
  double magnitude = a.magnitude * b.magnitude;
  if (magnitude < DBL_MIN && a.magnitude != 0 && b.magnitude != 0) magnitude = DBL_MIN;
  return {a.value * b.value, magnitude, a.count + b.count + 1};
}

/// +1 or -1 when the error cannot change the sign, else -2; never 0.
inline int GetFilteredSign(const FilteredValue& x) {
  const double bound = (x.count + 2.0) * std::max(x.magnitude * DBL_EPSILON, DBL_MIN);
  return x.value > bound ? 1 : x.value < -bound ? -1 : -2;
}

}  // namespace Poly::Exact
