#pragma once

#include "QORPolyBVHDistanceBetween.h"

/// The largest squared distance between a point of the first body and a point of the second. As long as
/// nothing was found the value is 0, with S_OK and the type NoDistance.
class QOR_EXPORT QORPolyBVHMaximalDistance final : public QORPolyBVHDistanceBetween {
 public:
  explicit QORPolyBVHMaximalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHDistanceBetween(Largest, 0, tolerance) {}

  double GetSquareMaximalDistance() const { return GetSquareDistance(); }

 private:
  std::unique_ptr<Poly::Measures::MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld,
                                                        bool isReversed) const override;
};
