#pragma once

#include "QORPolyPPTopologicalSpace.h"

/// Translations in the plane.
class QOR_EXPORT QORPolyPPTopologicalSpaceR2 : public QORPolyPPTopologicalSpace {
 public:
  explicit QORPolyPPTopologicalSpaceR2(QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(2, generator) {}
  QORPolyPPTopologicalSpaceR2(const QORPolyPPTopologicalSpaceR2& other,
                              QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(other, generator) {}

  using QORPolyPPTopologicalSpace::GetRandomPoint;
  using QORPolyPPTopologicalSpace::Interpolate;
  QORPolyPPTopologicalPoint GetRandomPoint() const override { return SampleLimits(); }
  QORPolyPPTopologicalPoint GetRandomPoint(const double* low, const double* high,
                                           double margin) const override {
    return SampleBox(low, high, margin);
  }
  /// Points crowd towards the centre: every distance is as likely as any other.
  QORPolyPPTopologicalPoint GetRandomPoint(const QORPolyPPTopologicalPoint& center,
                                           double radius) const override;
  double SqDistance(const QORPolyPPTopologicalPoint& a, const QORPolyPPTopologicalPoint& b) const override;
  void Interpolate(const QORPolyPPTopologicalPoint& a, const QORPolyPPTopologicalPoint& b, double t,
                   QORPolyPPTopologicalPoint& result) const override;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpaceR2>(*this, generator);
  }
};
