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

  using QORPolyPPTopologicalSpace::Clone;
  using QORPolyPPTopologicalSpace::GetRandomPoint;
  /// Draws points that crowd towards the centre, since every distance is as likely as any other.
  void GetRandomPoint(const double* center, double radius, double* point) const override;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpaceR2>(*this, generator);
  }
};
