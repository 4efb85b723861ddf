#pragma once

#include "QORMathTransformation.h"

/// How a transformation turns normals: they stay at right angles to surfaces that it stretches, and keep
/// pointing out of solids that it mirrors.
class TransformNormals {
 public:
  explicit TransformNormals(const QORMathTransformation& t) {
    const QORMathVector x = t * QORMathVector(1, 0, 0);
    const QORMathVector y = t * QORMathVector(0, 1, 0);
    const QORMathVector z = t * QORMathVector(0, 0, 1);
    const double sign = t.IsReflection() ? -1 : 1;
    _x = sign * (y ^ z), _y = sign * (z ^ x), _z = sign * (x ^ y);
  }
  QORMathVector operator()(const QORMathVector& normal) const {
    return (normal.x * _x + normal.y * _y + normal.z * _z).Normalized();
  }

 private:
  QORMathVector _x, _y, _z;
};
