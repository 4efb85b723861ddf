#pragma once

#include "QORPolyPPCartesianProduct.h"

/// The configurations of a robot: one factor for each joint value.
class QOR_EXPORT QORPolyPPRobotProduct : public QORPolyPPCartesianProduct {
 public:
  using QORPolyPPCartesianProduct::QORPolyPPCartesianProduct;

  using QORPolyPPCartesianProduct::GetRandomPosition;
  /// Draws from the box, widened by a twelfth of each joint's range. The margin is not read.
  QORPolyPPPositionPtr GetRandomPosition(const std::vector<double>& low, const std::vector<double>& high,
                                         double margin) const override;
  /// For any radius above 0, the first joint stays and the others move by 0.2 at most.
  QORPolyPPPositionPtr GetRandomPosition(const QORPolyPPPosition& center, double radius) const override;
  /// Always counts by the way that the bodies travel, since a step is a length, which radians cannot be
  /// compared with.
  unsigned GetInterpolationStep(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double step,
                                bool) const override {
    return QORPolyPPCartesianProduct::GetInterpolationStep(a, b, step, true);
  }

  using QORPolyPPCartesianProduct::Interpolate;
  /// Returns at least one configuration, unless they cannot be counted.
  std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                double step, unsigned& count,
                                                bool useDistance) const override;
};
