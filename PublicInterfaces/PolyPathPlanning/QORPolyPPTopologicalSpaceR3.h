#pragma once

#include "QORPolyPPTopologicalSpace.h"

/// Translations in space.
class QOR_EXPORT QORPolyPPTopologicalSpaceR3 : public QORPolyPPTopologicalSpace {
 public:
  explicit QORPolyPPTopologicalSpaceR3(QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(3, generator) {}
  QORPolyPPTopologicalSpaceR3(const QORPolyPPTopologicalSpaceR3& other,
                              QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(other, generator) {}

  QORPolyPPTopologicalPoint GetRandomPoint() const override { return SampleLimits(); }
  QORPolyPPTopologicalPoint GetRandomPoint(const double* low, const double* high,
                                           double margin) const override {
    return SampleBox(low, high, margin);
  }
  /// Points crowd towards the centre: every distance is as likely as any other.
  QORPolyPPTopologicalPoint GetRandomPoint(const QORPolyPPTopologicalPoint& center,
                                           double radius) const override;
  QORPolyPPTopologicalPoint GetRandomPoint(const QORPolyPPTopologicalPoint& center, double rMin, double rMax,
                                           double ratio, double& rotationLength) const override;
  double SqDistance(const QORPolyPPTopologicalPoint& a, const QORPolyPPTopologicalPoint& b) const override;
  using QORPolyPPTopologicalSpace::Interpolate;
  void Interpolate(const QORPolyPPTopologicalPoint& a, const QORPolyPPTopologicalPoint& b, double t,
                   QORPolyPPTopologicalPoint& result) const override;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpaceR3>(*this, generator);
  }
};
