#pragma once

#include <cmath>
#include "QORMathVector.h"
#include "QORPolyPPTopologicalSpace.h"

/// Translations in space.
class QOR_EXPORT QORPolyPPTopologicalSpaceR3 : public QORPolyPPTopologicalSpace {
 public:
  explicit QORPolyPPTopologicalSpaceR3(QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(3, generator) {}
  QORPolyPPTopologicalSpaceR3(const QORPolyPPTopologicalSpaceR3& other,
                              QORPolyUniformRandomGenerator& generator)
      : QORPolyPPTopologicalSpace(other, generator), _axisRadii(other._axisRadii) {}

  /// Takes the extents of the moving body along x, y and z.
  void SetMaximumRadius(double a, double b, double c) {
    _axisRadii = {std::hypot(b, c), std::hypot(a, c), std::hypot(a, b)};
  }
  /// Returns the distances from the x, y and z axis to the farthest corner of the body's box.
  const QORMathVector& GetAxisRadii() const { return _axisRadii; }

  using QORPolyPPTopologicalSpace::Clone;
  using QORPolyPPTopologicalSpace::GetPoint;
  using QORPolyPPTopologicalSpace::GetRandomPoint;
  /// Draws points that crowd towards the centre, since every distance is as likely as any other.
  void GetRandomPoint(const double* center, double radius, double* point) const override;
  void GetRandomPoint(const double* center, double rMin, double rMax, double ratio, double& rotationLength,
                      double* point) const override;
  void GetRandomPoint(const double* center, double rMin, double rMax, QORPolyConcentricIterator* iterator,
                      double ratio, double& rotationLength, double* rotation, double* point) const override;
  void GetPoint(const double* center, double radius, QORPolyConcentricIterator* iterator, double ratio,
                double& rotationLength, double* rotation, double* point) const override;
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return std::make_unique<QORPolyPPTopologicalSpaceR3>(*this, generator);
  }

 private:
  QORMathVector _axisRadii{1, 1, 1};
};
