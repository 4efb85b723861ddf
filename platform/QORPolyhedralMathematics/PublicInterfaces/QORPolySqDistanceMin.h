#pragma once

#include "QORMathPoint.h"

namespace Poly::SqDistanceMin {

/// Squared distance from a point to a triangle, and the corners' weights in the closest point. The weight of
/// a corner that does not carry that point is exactly 0. False, with nothing written, when the distance
/// exceeds `maxSquare`.
QOR_EXPORT bool PointTriangle(const QORMathPoint& p, const QORMathPoint& a, const QORMathPoint& b,
                              const QORMathPoint& c, double& square, double& wa, double& wb, double& wc,
                              double maxSquare);

}  // namespace Poly::SqDistanceMin
