/*
 * Projects points onto a line and measures their distance from it without dividing by a length,
 * because the stored direction is a unit vector.
 */
#pragma once

#include "QORMathDirection.h"
#include "QORMathPoint.h"

/// An infinite line in space.
class QOR_EXPORT QORMathLine {
 public:
  QORMathLine() = default;
  QORMathLine(const QORMathPoint& origin, const QORMathVector& direction)
      : _origin(origin), _direction(direction) {}
  // Equal points leave a zero vector, which the direction turns into (1, 0, 0).
  QORMathLine(const QORMathPoint& p, const QORMathPoint& q) : QORMathLine(p, q - p) {}

  const QORMathPoint& GetOrigin() const { return _origin; }
  const QORMathDirection& GetDirection() const { return _direction; }

  /// The line's point closest to p.
  QORMathPoint Project(const QORMathPoint& p) const {
    return _origin + _direction * ((p - _origin) * _direction);
  }
  // For the x axis and p = (5, 3, 4) the cross product is (0, 4, -3), which gives 25.
  double SquareDistanceTo(const QORMathPoint& p) const { return ((p - _origin) ^ _direction).SquareNorm(); }
  double DistanceTo(const QORMathPoint& p) const { return ((p - _origin) ^ _direction).Norm(); }

 private:
  QORMathPoint _origin;
  QORMathDirection _direction;
};
