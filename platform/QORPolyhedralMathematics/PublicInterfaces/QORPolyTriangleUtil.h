#pragma once

#include "QORMathPoint.h"

/// Measures the shape of a triangle. Side k runs from corner k to corner k + 1, modulo 3.
class QOR_EXPORT QORPolyTriangleUtil {
 public:
  /// Returns the **square** of the smallest height. `side` gets the side on which that height stands, which
  /// is the longest one (the first of equally long ones); corner `side` + 2 is the apex.
  static double GetTriangleSqThickness(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2,
                                       int& side);

  /// Gives the length of each side, the smallest height, and the cosine of the angle at each corner. A corner
  /// next to a side without length has the cosine 1.
  static void GetBarLengthsAndHeightAndCosines(const QORMathPoint& p0, const QORMathPoint& p1,
                                               const QORMathPoint& p2, double lengths[3], double& height,
                                               double cosines[3]);
};
