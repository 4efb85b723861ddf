#include "QORMathVector.h"

#include <numbers>

double QORMathVector::GetAngleTo(const QORMathVector& other, const QORMathVector& axis) const {
  const double angle = GetAngleTo(other);
  return (*this ^ other) * axis < 0.0 ? 2.0 * std::numbers::pi - angle : angle;
}
