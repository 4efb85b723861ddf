#pragma once

#include <algorithm>

#include "QORMathPoint.h"

/// Squared distance of p to the segment from a to b.
inline double QORPolyPPSquareDistanceToSegment(const QORMathPoint& p, const QORMathPoint& a,
                                               const QORMathPoint& b) {
  const QORMathVector along = b - a;
  const double square = along.SquareNorm();
  const double t = square > 0 ? std::clamp((p - a) * along / square, 0.0, 1.0) : 0.0;
  return p.SquareDistanceTo(a + along * t);
}
