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

  using QORPolyPPTopologicalSpace::ClampToLimits;
  using QORPolyPPTopologicalSpace::Clone;
  using QORPolyPPTopologicalSpace::Interpolate;
  using QORPolyPPTopologicalSpace::SqDistance;
  double SqDistance(const double* a, const double* b) const override;
  double SqDistanceInterval(int index, double x, double low, double high) const override;
  /// Writes the point of the unit circle at this angle.
  void GetImage(const double* point, double* image) const override;
  unsigned GetImageDimension() const override { return 2; }
  void Interpolate(const double* a, const double* b, double t, double* result) const override;
  HRESULT ClampToLimits(double* point) const override;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpaceSO2>(*this, generator);
  }
};
