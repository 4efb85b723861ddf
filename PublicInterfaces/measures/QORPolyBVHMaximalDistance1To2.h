#pragma once

#include "QORPolyBVHDistanceBetween.h"

/// The largest squared distance by which an element of the second body strays from an element of the first:
/// over all pairs of elements, how far the farthest point of the second one is from the whole first one.
///
/// With a single bar or a flat face as the first operand, and that infinite, it is how far the second body
/// gets from the line or plane. Exchanging the operands gives another value. As long as nothing was found the
/// value is -1, and the questions answer S_FALSE.
class QOR_EXPORT QORPolyBVHMaximalDistance1To2 final : public QORPolyBVHDistanceBetween {
 public:
  explicit QORPolyBVHMaximalDistance1To2(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyBVHDistanceBetween(Largest, -1, tolerance) {}

  bool HasDistance() const { return HasResult(); }
  double GetSquareMaximalDistance() const { return GetSquareDistance(); }  ///< -1 when there is none

  /// If true, open curves of the first operand go on straight beyond their ends, and its flat faces count as
  /// whole planes.
  void SetFirstOperandInfinite(bool isInfinite) { _isFirstInfinite = isInfinite; }

 private:
  bool IsReversible() const override { return false; }
  std::unique_ptr<Poly::Measures::MeasureGoal> MakeGoal(const QORMathTransformation& fromWorld,
                                                        bool isReversed) const override;
};
