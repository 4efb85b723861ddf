#include "QORMathPlane.h"

QORMathPlane::QORMathPlane(const QORMathPoint& origin, const QORMathVector& normal)
    : _origin(origin), _normal(normal.Normalized()) {
  if (!(_normal.SquareNorm() > 0.0)) return;
  // The first direction is perpendicular to the axis that the normal leans to least.
  const double x = std::abs(_normal.x), y = std::abs(_normal.y), z = std::abs(_normal.z);
  const QORMathVector away = z <= x && z <= y   ? QORMathVector(0, 0, 1)
                             : y <= x && y <= z ? QORMathVector(0, 1, 0)
                                                : QORMathVector(1, 0, 0);
  _first = (away ^ _normal).Normalized();
  _second = _normal ^ _first;
}
