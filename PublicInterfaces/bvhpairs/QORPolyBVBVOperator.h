/*
 * Recasts the arguments and results of the overlap and distance tests in QORPolyBVBVOperations,
 * which does the geometry. The overlap forms end in its BVOverLap; the squared forms get plain
 * distances from it and square them, except the directional one, which it squares itself. The
 * functions are static and add no state, so they can be called in any order.
 */
#pragma once

#include <algorithm>

#include "QORMathTransformation.h"
#include "QORPolyBVBVOperations.h"

/// Overlap and distance of two bounding volumes: all that QORPolyBVBVOperations tells, and the forms in which
/// descents ask for it.
class QOR_EXPORT QORPolyBVBVOperator : public QORPolyBVBVOperations {
 public:
  /// Both lie in one frame.
  static bool BVOverlapNoPos(Volume first, Volume second, double tolerance) {
    return BVOverLap(first, second, tolerance);
  }
  /// Only the second one is placed, or shifted.
  static bool BVOverLapOnePos(Volume first, Volume second, double tolerance, Placement placeSecond) {
    return BVOverLap(first, second, tolerance, nullptr, placeSecond);
  }
  // Here the shift comes before the tolerance; the overload above takes the tolerance first.
  static bool BVOverLapOnePos(Volume first, Volume second, const QORMathVector& shift, double tolerance) {
    const QORMathTransformation placement(shift);
    return BVOverLapOnePos(first, second, tolerance, &placement);
  }

  static double GetSquareMaximumDistance(Volume first, Volume second, double tolerance = 0.0,
                                         Placement placeFirst = nullptr, Placement placeSecond = nullptr) {
    const double distance = GetMaximumDistance(first, second, tolerance, placeFirst, placeSecond);
    return distance * distance;
  }
  /// The larger of the two tolerances counts.
  static bool GetSquareMinDirDistance(Volume first, Volume second, const QORMathVector& direction,
                                      double& result, double tolerance = 0.0, Placement placeFirst = nullptr,
                                      Placement placeSecond = nullptr, double secondTolerance = 0.0) {
    // The qualification is needed: unqualified, these seven arguments would match this function
    // again and recurse without end. Tolerances of 0.1 and 0.3 give 0.3, not 0.4; a negative one
    // counts as 0 while the second keeps its default.
    return QORPolyBVBVOperations::GetSquareMinDirDistance(
        first, second, direction, result, std::max(tolerance, secondTolerance), placeFirst, placeSecond);
  }
  static void GetMinMaxDistance(Volume first, Volume second, double& minimum, double& maximum,
                                double tolerance = 0.0, Placement placeFirst = nullptr,
                                Placement placeSecond = nullptr) {
    minimum = GetMinimumDistance(first, second, tolerance, placeFirst, placeSecond);
    maximum = GetMaximumDistance(first, second, tolerance, placeFirst, placeSecond);
  }
  static void GetSquareMinMaxDistance(Volume first, Volume second, double& minimum, double& maximum,
                                      double tolerance = 0.0, Placement placeFirst = nullptr,
                                      Placement placeSecond = nullptr) {
    GetMinMaxDistance(first, second, minimum, maximum, tolerance, placeFirst, placeSecond);
    // Squared in place, so distances 2 and 5 become 4 and 25. The two results must be different
    // variables, or the maximum would overwrite the minimum and be squared twice.
    minimum *= minimum, maximum *= maximum;
  }
};
