#pragma once

#include <gmpxx.h>

#include <bit>
#include <cfenv>
#include <cmath>
#include <cstdint>
#include <initializer_list>

namespace test {

using Rational = mpq_class;

/// The double nearest to a rational, ties to even, found by comparing with its neighbours.
inline double Nearest(const Rational& value) {
  const double guess = value.get_d();
  double best = guess;
  for (const double candidate : {std::nextafter(guess, -INFINITY), std::nextafter(guess, INFINITY)}) {
    const int order = cmp(abs(value - Rational(candidate)), abs(value - Rational(best)));
    const bool isEven = (std::bit_cast<std::uint64_t>(candidate) & 1) == 0;
    if (order < 0 || (order == 0 && isEven)) best = candidate;
  }
  return best;
}

/// Calls the function once in each rounding mode and leaves the thread in round-to-nearest.
template <class Function>
void InEveryRoundingMode(const Function& function) {
  for (const int mode : {FE_TONEAREST, FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO}) {
    std::fesetround(mode);
    function();
  }
  std::fesetround(FE_TONEAREST);
}

}  // namespace test
