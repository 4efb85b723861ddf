#pragma once

#include "QORPolyBVHMeasureBetween.h"

/// Sees what a QORPolyBVHMinimalDistance is asked and what it answers.
class QOR_EXPORT QORPolyBVHMinimalDistanceObserver {
 public:
  virtual ~QORPolyBVHMinimalDistanceObserver() = default;

  virtual void SetInputs(const QORTolerance& tolerance, bool isFirstInfinite, bool isSecondInfinite,
                         QORBVHTree* first, QORBVHTree* second, const QORMathTransformation& positionOfFirst,
                         const QORMathTransformation& positionOfSecond) = 0;
  virtual void BeginRun() = 0;
  /// Without success the run has failed.
  virtual void SetResult(bool success, double squareDistance, const QORMathPoint& first,
                         const QORMathPoint& second, QORPolyBVHMeasureBetween::DistanceType type) = 0;
  virtual void EndRun() = 0;
};
