#pragma once

#include "QORMathPoint.h"

/// Meets the whole line of a ray with triangles, in doubles; the caller drops the hits behind the origin.
class QOR_EXPORT QORPolyRayTriangleIntersector {
 public:
  /// A hit counts up to the distance `epsilon` outside the triangle, so that no ray slips between two
  /// neighbours.
  explicit QORPolyRayTriangleIntersector(double epsilon) : _epsilon(epsilon) {}

  /// 0 when the line meets the triangle, at w0 p0 + w1 p1 + w2 p2, and 1 when it does not. A line in the
  /// triangle's plane does not meet it.
  int Run(const QORMathPoint& origin, const QORMathVector& direction, const QORMathPoint& p0,
          const QORMathPoint& p1, const QORMathPoint& p2);

  double w0 = 0, w1 = 0, w2 = 0;

 private:
  double _epsilon;
};
