#pragma once

#include "QORMathVector.h"

/// A unit vector. Made from the zero vector it is (1, 0, 0).
class QOR_EXPORT QORMathDirection : public QORMathVector {
 public:
  constexpr QORMathDirection() : QORMathVector(1, 0, 0) {}
  QORMathDirection(double x_, double y_, double z_) : QORMathDirection(QORMathVector(x_, y_, z_)) {}
  explicit QORMathDirection(const QORMathVector& v) : QORMathVector(v) {
    Normalize();
    if (SquareNorm() == 0.0) x = 1.0;
  }
};
