/*
 * Measures angles around an axis, up to a full turn, and normalizes vectors of extreme length.
 */
#include "QORMathVector.h"

#include <algorithm>
#include <numbers>

double QORMathVector::GetAngleTo(const QORMathVector& other, const QORMathVector& axis) const {
  const double angle = GetAngleTo(other);
  return (*this ^ other) * axis < 0.0 ? 2.0 * std::numbers::pi - angle : angle;
}

void QORMathVector::NormalizeExtreme() {
  // Divided by this first, finite coordinates have squares of at most 1.
  const double largest = std::max({std::abs(x), std::abs(y), std::abs(z)});
  if (largest == 0.0 || !std::isfinite(largest)) return;
  *this /= largest;
  *this /= Norm();
}
