#pragma once

#include "QORPolyBVHDistanceBetween.h"

/// How far the first body can travel along a direction before it touches the second, squared. There is no
/// such distance when it never does: the value is -1 then, and the questions answer S_FALSE. Elements touch
/// when they pass within the length epsilon.
class QOR_EXPORT QORPolyBVHDirectionalMinimalDistance final : public QORPolyBVHDistanceBetween {
 public:
  explicit QORPolyBVHDirectionalMinimalDistance(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHDistanceBetween(Smallest, -1, tolerance) {}

  /// Sets the direction of travel, in the world and of any length. Without one, or with one that is not
  /// finite, a run finds nothing.
  void SetDirection(const QORMathVector& direction) { _direction = direction; }
  using QORPolyBVHDistanceBetween::Run;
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
  double GetSquareMinimalDistance() const { return GetSquareDistance(); }  ///< -1 when there is none

  /// If true, open curves of the operand go on straight beyond their ends, and its flat faces count as whole
  /// planes.
  void SetInfiniteGeometry1(bool isInfinite) { _isFirstInfinite = isInfinite; }
  void SetInfiniteGeometry2(bool isInfinite) { _isSecondInfinite = isInfinite; }

 private:
  std::unique_ptr<Poly::Measures::MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld,
                                                        bool isReversed) const override;

  QORMathVector _direction;
};
