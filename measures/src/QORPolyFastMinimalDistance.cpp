/*
 * Converts between the distances callers use and the squares the wrapped measure works in, handing
 * out a result only when one was found.
 */
#include "QORPolyFastMinimalDistance.h"

#include <cmath>

void QORPolyFastMinimalDistance::ForceInitCeilingMeasure(double distance) {
  // One representable step towards zero puts the ceiling just under the square.
  _measure.ForceInitCeilingMeasure(std::nextafter(distance * distance, 0.0));
}

HRESULT QORPolyFastMinimalDistance::GetResult(double& distance, QORMathPoint& first,
                                              QORMathPoint& second) const {
  distance = -1;
  double square;
  QORMathPoint p, q;
  QORPolyBVHMeasureBetween::DistanceType type;
  _measure.GetResult(square, p, q, type);
  if (type == QORPolyBVHMeasureBetween::NoDistance) return S_FALSE;
  distance = std::sqrt(square), first = p, second = q;
  return S_OK;
}
