/*
 * Prints points with 17 significant digits, which bring back the same doubles.
 */
#include "QORMathPoint.h"

#include <ostream>

std::ostream& operator<<(std::ostream& out, const QORMathPoint& p) {
  const auto precision = out.precision(17);
  out << '(' << p.x << ", " << p.y << ", " << p.z << ')';
  out.precision(precision);
  return out;
}
