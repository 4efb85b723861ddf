/*
 * Answers geometric questions whose sign must not suffer from rounding, and snaps coordinates to a
 * grid outside Floating mode. The sign tests hand their formula to QORExpSignOf as a template over
 * the number type, and convert each coordinate before subtracting so that the difference is formed
 * in that type. Determinant2D returns a value instead and chooses between doubles and exact
 * numbers itself. The mode affects only the step and the snapping.
 */
#include "QORPolyExactArithmetic.h"

#include <cmath>

#include "QORExpSignOf.h"

// The mode has to be set before the call, which reads it to choose the step.
QORPolyExactArithmetic::QORPolyExactArithmetic(Mode mode) : _mode(mode) { SetMaxCoord(_max); }

void QORPolyExactArithmetic::SetMaxCoord(float max) {
  _max = max;
  if (_mode == Floating) {
    _step = std::ldexp(static_cast<double>(max), -52);
    return;
  }
  int exponent = 0;
  std::frexp(max, &exponent);  // 2^exponent is the first power of two above max
  // Coordinates up to max are then fewer than 2^23 steps from zero, which a float holds exactly. A
  // max of 100 gives exponent 7 and a step of 2^-16.
  _step = std::ldexp(1.0, exponent - 23);
}

double QORPolyExactArithmetic::Grid(double value) const {
  return _mode == Floating ? value : std::round(value / _step) * _step;
}

void QORPolyExactArithmetic::Normalize(QORMathPoint& point) const {
  if (_mode == Floating) return;
  point = {Grid(point.x), Grid(point.y), Grid(point.z)};
}

int QORPolyExactArithmetic::AreColinear(const QORMathPoint& a, const QORMathPoint& b,
                                        const QORMathPoint& c) const {
  // One shadow is not enough: (0,0,0), (1,0,0), (0,0,1) fall on a line in the xy and yz planes,
  // and only the zx plane shows the triangle.
  return Orientation2D(a.x, a.y, b.x, b.y, c.x, c.y) == 0 &&
         Orientation2D(a.y, a.z, b.y, b.z, c.y, c.z) == 0 && Orientation2D(a.z, a.x, b.z, b.x, c.z, c.x) == 0;
}

// Positive if d lies inside the circle through a, b and c taken counter-clockwise; the other order
// of corners flips the sign. For (1,0), (0,1), (-1,0) and d at the origin the sum is 1 + 0 + 1 =
// 2.
int QORPolyExactArithmetic::InCircle(const QORMathPoint2D& a, const QORMathPoint2D& b,
                                     const QORMathPoint2D& c, const QORMathPoint2D& d) const {
  return QORExpSignOf([&]<class Number>() {
    const Number ax = Number(a.x) - Number(d.x), ay = Number(a.y) - Number(d.y);
    const Number bx = Number(b.x) - Number(d.x), by = Number(b.y) - Number(d.y);
    const Number cx = Number(c.x) - Number(d.x), cy = Number(c.y) - Number(d.y);
    return (ax * ax + ay * ay) * (bx * cy - cx * by) + (bx * bx + by * by) * (cx * ay - ax * cy) +
           (cx * cx + cy * cy) * (ax * by - bx * ay);
  });
}

int QORPolyExactArithmetic::DotSign(const QORMathPoint& origin, const QORMathPoint& vertex,
                                    const QORMathVector& direction) const {
  return QORExpSignOf([&]<class Number>() {
    Number sum(0.0);
    for (int axis = 0; axis < 3; ++axis)
      sum = sum + (Number(vertex[axis]) - Number(origin[axis])) * Number(direction[axis]);
    return sum;
  });
}

double QORPolyExactArithmetic::Determinant2D(const QORMathPoint2D& a, const QORMathPoint2D& b,
                                             const QORMathPoint2D& c) const {
  const double left = (a.x - c.x) * (b.y - c.y), right = (a.y - c.y) * (b.x - c.x);
  // With left = 6 and right = 2 the difference 4 exceeds a quarter of 8 and is returned. With 6
  // and 5 the difference 1 is below 2.75, so the exact path follows. The limits on size keep out
  // underflow and overflow.
  const double determinant = left - right;
  const double size = std::fabs(left) + std::fabs(right);
  // Without much cancellation the rounding errors stay in the last places.
  if (std::fabs(determinant) > 0.25 * size && size > 1e-290 && size < 1e300) return determinant;
  using Number = QORExpFloatRingExtension;
  const Number ax = Number(a.x) - Number(c.x), ay = Number(a.y) - Number(c.y);
  const Number bx = Number(b.x) - Number(c.x), by = Number(b.y) - Number(c.y);
  return (ax * by - ay * bx).Estimate();
}

// Compares the heights of the two triangles' planes over q: positive if the candidate's is higher,
// 0 if they are equal or one triangle is vertical. That q lies over the triangles is not checked.
int QORPolyExactArithmetic::CompareTrianglesAlongVerticalRay(const QORMathPoint& q,
                                                             const QORMathPoint best[3],
                                                             const QORMathPoint candidate[3]) const {
  const auto upward = [this](const QORMathPoint t[3]) {
    return Orientation2D(t[0].x, t[0].y, t[1].x, t[1].y, t[2].x, t[2].y);
  };
  const int sign = upward(best) * upward(candidate);
  if (sign == 0) return 0;
  // Multiplying out the two quotients avoids a division but flips the result if the denominators
  // differ in sign, which the factor undoes. Best 2 / 1 against candidate -5 / -1 gives -5 + 2 =
  // -3, and times -1 the candidate is higher.
  return sign * QORExpSignOf([&]<class Number>() {
           // Height of a plane over q: (normal . (corner - q)) / normal.z
           const auto height = [&q](const QORMathPoint t[3], Number& numerator, Number& denominator) {
             Number u[3], v[3], w[3];
             for (int axis = 0; axis < 3; ++axis) {
               u[axis] = Number(t[1][axis]) - Number(t[0][axis]);
               v[axis] = Number(t[2][axis]) - Number(t[0][axis]);
               w[axis] = Number(t[0][axis]) - Number(q[axis]);
             }
             denominator = u[0] * v[1] - u[1] * v[0];
             numerator =
                 (u[1] * v[2] - u[2] * v[1]) * w[0] + (u[2] * v[0] - u[0] * v[2]) * w[1] + denominator * w[2];
           };
           Number bestHeight, bestScale, candidateHeight, candidateScale;
           height(best, bestHeight, bestScale);
           height(candidate, candidateHeight, candidateScale);
           return candidateHeight * bestScale - bestHeight * candidateScale;
         });
}
