#pragma once

#include "QORPolyPPTopologicalSpace.h"

/// Rotations in the plane: one angle in radians, -pi to pi unless limited. While the limits leave a full turn
/// the angle is periodic; otherwise it is a coordinate like any other.
class QOR_EXPORT QORPolyPPTopologicalSpaceSO2 : public QORPolyPPTopologicalSpace {
 public:
  explicit QORPolyPPTopologicalSpaceSO2(QORPolyUniformRandomGenerator& generator);
  QORPolyPPTopologicalSpaceSO2(const QORPolyPPTopologicalSpaceSO2& other,
                               QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(other, generator) {}

  using QORPolyPPTopologicalSpace::GetRandomPoint;
  using QORPolyPPTopologicalSpace::Interpolate;
  QORPolyPPTopologicalPoint GetRandomPoint() const override { return SampleLimits(); }
  QORPolyPPTopologicalPoint GetRandomPoint(const double* low, const double* high,
                                           double margin) const override {
    return SampleBox(low, high, margin);
  }
  QORPolyPPTopologicalPoint GetRandomPoint(const QORPolyPPTopologicalPoint& center,
                                           double radius) const override {
    return SampleBox(&center[0], &center[0], radius);
  }
  double SqDistance(const QORPolyPPTopologicalPoint& a, const QORPolyPPTopologicalPoint& b) const override;
  double SqDistanceInterval(int index, double x, double low, double high) const override;
  void Interpolate(const QORPolyPPTopologicalPoint& a, const QORPolyPPTopologicalPoint& b, double t,
                   QORPolyPPTopologicalPoint& result) const override;
  HRESULT ClampToLimits(QORPolyPPTopologicalPoint& point) const override;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpaceSO2>(*this, generator);
  }
};
