#include "QORPolyFastMinimalDistance.h"

#include <cmath>

HRESULT QORPolyFastMinimalDistance::GetResult(double& distance, QORMathPoint& first,
                                              QORMathPoint& second) const {
  distance = -1;
  double square;
  QORMathPoint p, q;
  QORPolyBVHMeasureBetween::DistanceType type;
  if (_measure.GetResult(square, p, q, type) != S_OK || type != QORPolyBVHMeasureBetween::SurfaceSurface)
    return S_FALSE;
  distance = std::sqrt(square), first = p, second = q;
  return S_OK;
}
