#pragma once

#include "QORPolyBVHMeasureBetween.h"

/// The largest squared distance between a point of the first body and a point of the second.
class QOR_EXPORT QORPolyBVHMaximalDistance final : public QORPolyBVHMeasureBetween {
 public:
  explicit QORPolyBVHMaximalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHMeasureBetween(Largest, tolerance) {}

  double GetSquareMaximalDistance() const { return GetValue(); }  ///< -1 when there is none

 private:
  std::unique_ptr<MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld) const override;
};
