#pragma once

#include "QORPolyBVHMeasureBetween.h"

/// How far the first body can travel along a direction before it touches the second, squared. There is no
/// such distance when it never does.
class QOR_EXPORT QORPolyBVHDirectionalMinimalDistance final : public QORPolyBVHMeasureBetween {
 public:
  explicit QORPolyBVHDirectionalMinimalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHMeasureBetween(Smallest, tolerance) {}

  /// In the world, of any length. Without one, only bodies that touch already have a distance.
  void SetDirection(const QORMathVector& direction) { _direction = direction; }
  using QORPolyBVHMeasureBetween::Run;
  HRESULT Run(const QORMathVector& direction) {
    SetDirection(direction);
    return Run();
  }
  HRESULT Run(QORBVHTree* first, QORBVHTree* second, const QORMathVector& direction,
              const QORMathTransformation* positionOfFirst = nullptr,
              const QORMathTransformation* positionOfSecond = nullptr) {
    SetDirection(direction);
    return Run(first, second, positionOfFirst, positionOfSecond);
  }
  bool HasDistance() const { return HasResult(); }
  double GetSquareMinimalDistance() const { return GetValue(); }  ///< -1 when there is none

  /// Open curves of the operand go on straight beyond their ends, and its flat faces are planes.
  void SetInfiniteGeometry1(bool isInfinite) { _first.isInfinite = isInfinite; }
  void SetInfiniteGeometry2(bool isInfinite) { _second.isInfinite = isInfinite; }

 private:
  std::unique_ptr<MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld) const override;

  QORMathVector _direction;
};
