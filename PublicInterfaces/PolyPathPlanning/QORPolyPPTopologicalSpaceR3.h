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

  using QORPolyPPTopologicalSpace::Clone;
  using QORPolyPPTopologicalSpace::GetRandomPoint;
  /// Points crowd towards the centre: every distance is as likely as any other.
  void GetRandomPoint(const double* center, double radius, double* point) const override;
  void GetRandomPoint(const double* center, double rMin, double rMax, double ratio, double& rotationLength,
                      double* point) const override;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpaceR3>(*this, generator);
  }
};
