#pragma once

#include "QORPolyBVHMeasureBetween.h"

/// The largest squared distance by which an element of the second body strays from an element of the first:
/// over all pairs of elements, how far the farthest point of the second one is from the whole first one.
///
/// With a single line or plane as the first operand, infinite if told so, it is how far the second body gets
/// from it. Exchanging the operands gives another value.
class QOR_EXPORT QORPolyBVHMaximalDistance1To2 final : public QORPolyBVHMeasureBetween {
 public:
  explicit QORPolyBVHMaximalDistance1To2(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHMeasureBetween(Largest, tolerance) {}

  bool HasDistance() const { return HasResult(); }
  double GetSquareMaximalDistance() const { return GetValue(); }  ///< -1 when there is none

  /// Its open curves go on straight beyond their ends, and its flat faces are planes.
  void SetFirstOperandInfinite(bool isInfinite) { _first.isInfinite = isInfinite; }

 private:
  std::unique_ptr<MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld) const override;
};
