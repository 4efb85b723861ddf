#pragma once

#include "QORMathPoint.h"

/// How well a triangle is shaped: 1 when it is equilateral, 0 when it has no area. It is the area over the
/// sum of the squared sides, brought to that range.
inline double QORPolyComputeShapeFactor(const QORMathPoint& p0, const QORMathPoint& p1,
                                        const QORMathPoint& p2) {
  constexpr double TwiceRootOfThree = 3.4641016151377544;
  const double squares = p0.SquareDistanceTo(p1) + p1.SquareDistanceTo(p2) + p2.SquareDistanceTo(p0);
  return squares > 0 ? TwiceRootOfThree * ((p1 - p0) ^ (p2 - p0)).Norm() / squares : 0.0;
}
