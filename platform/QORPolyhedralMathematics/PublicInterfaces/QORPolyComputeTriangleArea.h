#pragma once

#include "QORMathPoint.h"

/// Returns the area of a triangle, never below 0.
inline double QORPolyComputeTriangleArea(const QORMathPoint& a, const QORMathPoint& b,
                                         const QORMathPoint& c) {
  return 0.5 * ((b - a) ^ (c - a)).Norm();
}
