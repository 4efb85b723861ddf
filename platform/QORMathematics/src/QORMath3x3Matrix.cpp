/*
 * Builds the matrix of a right-handed rotation about an axis of any length, by Rodrigues' formula.
 */
#include "QORMath3x3Matrix.h"

#include "QORMathDirection.h"

QORMath3x3Matrix::QORMath3x3Matrix(double angle, const QORMathVector& direction) {
  // The formula needs a unit axis; a zero vector gives a rotation about x.
  const QORMathDirection n(direction);
  const double s = std::sin(angle), c = std::cos(angle), t = 1.0 - c;
  *this = {t * n.x * n.x + c,       t * n.x * n.y - s * n.z, t * n.x * n.z + s * n.y,
           t * n.x * n.y + s * n.z, t * n.y * n.y + c,       t * n.y * n.z - s * n.x,
           t * n.x * n.z - s * n.y, t * n.y * n.z + s * n.x, t * n.z * n.z + c};
}
