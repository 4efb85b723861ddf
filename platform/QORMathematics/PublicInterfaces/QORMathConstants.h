#pragma once

#include <limits>
#include <numbers>

inline constexpr double QORPI = std::numbers::pi;
inline constexpr double QOR2PI = 2.0 * QORPI;
inline constexpr double QORPIBY2 = QORPI / 2.0;
inline constexpr double QORPIBY4 = QORPI / 4.0;
inline constexpr double QORSQRT3 = std::numbers::sqrt3;

/// Stands for "infinitely far" or "no value"; its square is still far below the largest double.
inline constexpr double QORMathInfinite = 1e17;
inline constexpr double QORdoubleMax = std::numeric_limits<double>::max();
/// Relative rounding error of one operation.
inline constexpr double QOREpsg = std::numeric_limits<double>::epsilon();
