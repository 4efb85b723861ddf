#pragma once

#include "QORMathPoint.h"

/// The triangle that a ray hit, in the world, with the weights of its corners at the hit.
struct QORPolyBodyProjectedPoint {
  QORMathPoint points[3];
  QORMathVector normals[3];
  double weights[3];
};
