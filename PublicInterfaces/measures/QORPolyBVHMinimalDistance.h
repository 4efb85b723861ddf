#pragma once

#include "QORPolyBVHMinimalDistanceObserver.h"

/// The smallest squared distance between two bodies. Only their surfaces, or their edges, count: a body
/// inside another one does not touch it.
class QOR_EXPORT QORPolyBVHMinimalDistance final : public QORPolyBVHMeasureBetween {
 public:
  explicit QORPolyBVHMinimalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHMeasureBetween(Smallest, tolerance) {}

  using QORPolyBVHMeasureBetween::Run;
  HRESULT Run() override;
  double GetSquareMinimalDistance() const { return GetValue(); }  ///< -1 when there is none

  /// Open curves of the operand go on straight beyond their ends, and its flat faces are planes.
  void SetInfiniteGeometry1(bool isInfinite) { _first.isInfinite = isInfinite; }
  void SetInfiniteGeometry2(bool isInfinite) { _second.isInfinite = isInfinite; }

  void SetObserver(std::unique_ptr<QORPolyBVHMinimalDistanceObserver> observer) {
    _observer = std::move(observer);
  }
  QORPolyBVHMinimalDistanceObserver* GetObserver() const { return _observer.get(); }

 private:
  std::unique_ptr<MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld) const override;

  std::unique_ptr<QORPolyBVHMinimalDistanceObserver> _observer;
};
