#pragma once

#include "QORMathPoint.h"

/// Meets the whole line of a ray with triangles, in doubles; the caller drops the hits behind the origin. A
/// line never slips between two triangles that share an edge or a corner: one of them is hit at least.
class QOR_EXPORT QORPolyRayTriangleIntersector {
 public:
  /// 0 when the line meets the triangle, at w0 p0 + w1 p1 + w2 p2; 1 when it misses it or runs in its plane.
  int Run(const QORMathPoint& origin, const QORMathVector& direction, const QORMathPoint& p0,
          const QORMathPoint& p1, const QORMathPoint& p2);

  /// The same in two steps, for many triangles on one line.
  void SetLine(const QORMathPoint& origin, const QORMathVector& direction);
  int Run(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2);

  double w0 = 0, w1 = 0, w2 = 0;

 private:
  QORMathPoint _origin;
  int _axis = -1;  ///< along which the line runs most; -1: it has no direction
  double _shearU = 0, _shearV = 0;
};
