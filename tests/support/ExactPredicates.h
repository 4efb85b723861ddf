#pragma once

#include <array>

#include "QORMathPoint.h"
#include "QORMathPoint2D.h"

/// Answers without any rounding, from GMP's rational numbers; they share nothing with the library.
namespace test {

using Triangle = std::array<QORMathPoint, 3>;

/// +1 when d lies on the side to which (b - a) x (c - a) points, 0 when all four lie in one plane.
int Orientation(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, const QORMathPoint& d);
/// +1 when a, b, c turn counter-clockwise.
int Orientation(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c);

/// Whether the two have a point in common; degenerate triangles are segments or points.
bool DoMeet(const Triangle& a, const Triangle& b);
bool DoesSegmentMeet(const QORMathPoint& p, const QORMathPoint& q, const Triangle& triangle);

/// Least squared distance, rounded once at the end.
double SquareDistance(const Triangle& a, const Triangle& b);
double SquareDistance(const QORMathPoint& p, const Triangle& triangle);

}  // namespace test
