/*
 * Measures how thin a triangle is, along with its side lengths and corner cosines. Degenerate
 * triangles give fixed values instead of a division by zero.
 */
#include "QORPolyTriangleUtil.h"

#include <algorithm>

double QORPolyTriangleUtil::GetTriangleSqThickness(const QORMathPoint& p0, const QORMathPoint& p1,
                                                   const QORMathPoint& p2, int& side) {
  const QORMathVector sides[3] = {p1 - p0, p2 - p1, p0 - p2};
  side = 0;
  for (int k = 1; k < 3; ++k)
    if (sides[k].SquareNorm() > sides[side].SquareNorm()) side = k;
  // Twice the area, squared, over the squared longest side is the squared height: sides 3, 4 and 5
  // give 144 / 25 = 5.76.
  const double base = sides[side].SquareNorm();
  // The product of the two short sides has the least rounding error.
  return base > 0.0 ? (sides[(side + 1) % 3] ^ sides[(side + 2) % 3]).SquareNorm() / base : 0.0;
}

void QORPolyTriangleUtil::GetBarLengthsAndHeightAndCosines(const QORMathPoint& p0, const QORMathPoint& p1,
                                                           const QORMathPoint& p2, double lengths[3],
                                                           double& height, double cosines[3]) {
  const QORMathVector sides[3] = {p1 - p0, p2 - p1, p0 - p2};
  for (int k = 0; k < 3; ++k) lengths[k] = sides[k].Norm();
  for (int k = 0; k < 3; ++k) {
    const int before = (k + 2) % 3;
    const double product = lengths[k] * lengths[before];
    // Both sides run around the triangle, so the minus sign turns one to leave corner k; clamping
    // removes rounding beyond 1.
    cosines[k] = product > 0.0 ? std::clamp(-(sides[k] * sides[before]) / product, -1.0, 1.0) : 1.0;
  }
  int base;
  height = std::sqrt(GetTriangleSqThickness(p0, p1, p2, base));
}
