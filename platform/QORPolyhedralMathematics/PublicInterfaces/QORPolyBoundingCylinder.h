#pragma once

#include "QORMathPoint.h"
#include "QORPolyBoundingVolume.h"

/// A round cylinder about a ray, which may be endless both ways.
class QOR_EXPORT QORPolyBoundingCylinder : public QORPolyBoundingVolume {
 public:
  QORPolyBoundingCylinder() : QORPolyBoundingVolume(Cylinder) {}

  /// The axis may have any length but 0. A negative half height means endless.
  void Set(const QORMathPoint& center, const QORMathVector& axis, double radius, double halfHeight);

  const QORMathPoint& GetCenter() const { return _center; }
  const QORMathVector& GetAxis() const { return _axis; }  ///< unit vector
  double GetRadius() const { return _radius; }
  double GetHalfHeight() const { return _halfHeight; }  ///< negative: endless

 private:
  QORMathPoint _center;
  QORMathVector _axis{0, 0, 1};
  double _radius = 0, _halfHeight = 0;
};
