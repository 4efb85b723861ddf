#pragma once

#include "QORMathTransformation.h"
#include "QORPolyBoundingCylinder.h"
#include "QORPolyBoundingVolume.h"

/// Overlap and distance of two volumes, each placed by a transformation (null: as it is). Every answer errs
/// on the safe side: two volumes that come within the tolerance overlap, a minimum is never above the true
/// distance of the contents and a maximum never below. A missing volume stands for anything: it overlaps, its
/// minimum is 0 and its maximum infinite. An empty one is infinitely far.
///
/// The tolerance acts as if the first volume were thicker by it all around.
struct QOR_EXPORT QORPolyBVBVOperations {
  using Volume = const QORPolyBoundingVolume*;
  using Placement = const QORMathTransformation*;

  static bool BVOverLap(Volume first, Volume second, double tolerance = 0.0, Placement placeFirst = nullptr,
                        Placement placeSecond = nullptr) {
    return GetMinimumDistance(first, second, tolerance, placeFirst, placeSecond) <= 0.0;
  }

  static double GetMinimumDistance(Volume first, Volume second, double tolerance = 0.0,
                                   Placement placeFirst = nullptr, Placement placeSecond = nullptr);
  static double GetSquareMinimumDistance(Volume first, Volume second, double tolerance = 0.0,
                                         Placement placeFirst = nullptr, Placement placeSecond = nullptr) {
    const double distance = GetMinimumDistance(first, second, tolerance, placeFirst, placeSecond);
    return distance * distance;
  }
  static double GetMaximumDistance(Volume first, Volume second, double tolerance = 0.0,
                                   Placement placeFirst = nullptr, Placement placeSecond = nullptr);
  /// How far one volume has to move to leave the other; 0 when they do not overlap.
  static double GetOverlapDistance(Volume first, Volume second, Placement placeFirst = nullptr,
                                   Placement placeSecond = nullptr);
  /// Square of the shortest way that the first volume can go along the direction until it meets the second;
  /// false when it never does.
  static bool GetSquareMinDirDistance(Volume first, Volume second, const QORMathVector& direction,
                                      double& result, double tolerance = 0.0, Placement placeFirst = nullptr,
                                      Placement placeSecond = nullptr);

  /// Widens the first cylinder until it encloses both.
  static void Absorb(QORPolyBoundingCylinder& cylinder, const QORPolyBoundingCylinder& other);
};
