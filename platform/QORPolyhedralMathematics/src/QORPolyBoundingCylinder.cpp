/*
 * Stores a cylinder's values and brings its axis to unit length; a negative half height passes
 * unchanged.
 */
#include "QORPolyBoundingCylinder.h"

void QORPolyBoundingCylinder::Set(const QORMathPoint& center, const QORMathVector& axis, double radius,
                                  double halfHeight) {
  _center = center;
  _axis = axis.Normalized();
  _radius = radius;
  _halfHeight = halfHeight;
}
