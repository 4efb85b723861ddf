/*
 * Computes a triangle's unit normal, with a slower path for thin triangles.
 */
#include "QORPolyComputeTriangleNormal.h"

#include "QORPolyExactArithmetic.h"

QORMathVector QORPolyComputeTriangleNormal(const QORMathPoint& a, const QORMathPoint& b,
                                           const QORMathPoint& c) {
  // Nothing cancels in the product of two vectors at right angles.
  const QORMathVector base = b - a, side = c - a;
  const QORMathVector height = side - base * (side * base / base.SquareNorm());
  // Fails for heights below 1e-10 of the side, and for a == b, where the division gives NaN.
  if (height.SquareNorm() > 1e-20 * side.SquareNorm()) return (base ^ height).Normalized();

  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  const auto shadow = [&](int u, int v) {
    return arithmetic.Determinant2D({a[u], a[v]}, {b[u], b[v]}, {c[u], c[v]});
  };
  // Each component is twice the signed area of the triangle's shadow on a coordinate plane.
  return QORMathVector(shadow(1, 2), shadow(2, 0), shadow(0, 1)).Normalized();
}
