#pragma once

#include "QORMathPoint.h"

/// The unit vector along (b - a) x (c - a); the zero vector when the triangle has no area. However thin the
/// triangle is, its plane holds all three corners within rounding, which the plain cross product does not
/// give.
QOR_EXPORT QORMathVector QORPolyComputeTriangleNormal(const QORMathPoint& a, const QORMathPoint& b,
                                                      const QORMathPoint& c);
