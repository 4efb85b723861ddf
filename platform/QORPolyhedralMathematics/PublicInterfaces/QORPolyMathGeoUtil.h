#pragma once

#include "QORMathPoint.h"

/// Quick questions about triangles.
class QOR_EXPORT QORPolyMathGeoUtil {
 public:
  /// Whether two triangles come as close as the threshold. Only then are their squared distance, 0 when they
  /// meet, and the closest point on each written. Pairs that are far apart cost little.
  static bool FastTriangleToTriangleContact(const QORMathPoint first[3], const QORMathPoint second[3],
                                            double squareThreshold, double& square, QORMathPoint& onFirst,
                                            QORMathPoint& onSecond);
};
