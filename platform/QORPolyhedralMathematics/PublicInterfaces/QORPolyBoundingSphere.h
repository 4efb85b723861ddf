#pragma once

#include "QORMathPoint.h"
#include "QORPolyBoundingVolume.h"

/// A ball, as a volume to ask trees with. With a radius below 0 it is empty.
class QOR_EXPORT QORPolyBoundingSphere : public QORPolyBoundingVolume {
 public:
  QORPolyBoundingSphere(const QORMathPoint& center, double radius)
      : QORPolyBoundingVolume(Sphere), _center(center), _radius(radius) {}

  const QORMathPoint& GetCenter() const { return _center; }
  double GetRadius() const { return _radius; }

 private:
  QORMathPoint _center;
  double _radius;
};
