#pragma once

#include "QORMathPoint.h"
#include "QORPolyRefCounted.h"

/// The analytic surface behind a mesh. It is carried along and never evaluated here.
class QOR_EXPORT QORPolyMathSurface final : public QORPolyRefCounted {
 public:
  enum Kind {
    Other = 0,
    Plane = 0x120000,
    Cylinder = 0x130000,
    Sphere = 0x140000,
    Torus = 0x150000,
    Cone = 0x160000
  };

  Kind kind = Other;
  QORMathPoint origin;      ///< point of the plane or axis, centre, apex
  QORMathVector direction;  ///< normal of the plane, direction of the axis
  double radius = 0;        ///< of the cylinder or sphere, the torus' larger one
  double second = 0;        ///< the torus' smaller radius; the cone's half angle in radians
};
