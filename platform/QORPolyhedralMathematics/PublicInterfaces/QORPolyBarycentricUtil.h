#pragma once

#include "QORMathPoint.h"

/// Expresses points by the corners of a triangle.
class QOR_EXPORT QORPolyBarycentricUtil {
 public:
  /// Returns, as x, y and z, the weights of a, b and c in the point of their plane that is closest to
  /// `point`. They add up to 1. A triangle without area is taken as its longest side.
  static QORMathPoint GetCoords(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                                const QORMathPoint& point);
};
