#pragma once

#include "QORExpFloatRingExtension.h"
#include "QORExpInterval.h"

/// -1, 0 or +1 when the interval decides the sign, else -2.
constexpr int QORExpIntervalSign(const QORExpInterval& value) {
  if (value.lower > 0) return 1;
  if (value.upper < 0) return -1;
  return value.IsZero() ? 0 : -2;
}

/// Exact sign of an expression in doubles, written once for any type of number, with +, - and *:
///
///     QORExpSignOf([&]<class Number>() { return Number(x) * Number(y) - Number(z); });
///
/// Intervals decide nearly every sign, exact numbers the rest.
template <class Expression>
int QORExpSignOf(const Expression& expression) {
  const int sign = QORExpIntervalSign(expression.template operator()<QORExpInterval>());
  return sign != -2 ? sign : expression.template operator()<QORExpFloatRingExtension>().sign;
}
