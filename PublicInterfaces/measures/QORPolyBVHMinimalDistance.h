#pragma once

#include "QORPolyBVHDistanceBetween.h"
#include "QORPolyBVHMinimalDistanceObserver.h"

/// The smallest squared distance between two bodies. Only their surfaces, or their edges, count: a body
/// inside another one does not touch it. As long as nothing was found the value is the infinite one of the
/// tolerance, with S_OK and the type NoDistance.
class QOR_EXPORT QORPolyBVHMinimalDistance final : public QORPolyBVHDistanceBetween {
 public:
  explicit QORPolyBVHMinimalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHDistanceBetween(Smallest, tolerance.GetInfinite(), tolerance) {}

  using QORPolyBVHDistanceBetween::Run;
  HRESULT Run() override;
  void Reboot() override;
  double GetSquareMinimalDistance() const { return GetSquareDistance(); }

  /// If true, open curves of the operand go on straight beyond their ends, and its flat faces count as whole
  /// planes.
  void SetInfiniteGeometry1(bool isInfinite) { _isFirstInfinite = isInfinite; }
  void SetInfiniteGeometry2(bool isInfinite) { _isSecondInfinite = isInfinite; }

  /// The measure owns it until the next `Reboot`: set it after the operands.
  void SetObserver(std::unique_ptr<QORPolyBVHMinimalDistanceObserver> observer) {
    _observer = std::move(observer);
  }
  QORPolyBVHMinimalDistanceObserver* GetObserver() const { return _observer.get(); }

 private:
  std::unique_ptr<Poly::Measures::MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld,
                                                        bool isReversed) const override;

  std::unique_ptr<QORPolyBVHMinimalDistanceObserver> _observer;
};
