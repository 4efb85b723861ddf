/*
 * Treats one angle as a point on a circle while its limits span a full turn: distance and
 * interpolation then take the shorter way round. With narrower limits it is an ordinary bounded
 * number.
 */
#include "QORPolyPPTopologicalSpaceSO2.h"

#include <cmath>

#include "QORMathConstants.h"

QORPolyPPTopologicalSpaceSO2::QORPolyPPTopologicalSpaceSO2(QORPolyUniformRandomGenerator& generator)
    : QORPolyPPTopologicalSpace(1, generator) {
  _limits[0] = {-QORPI, QORPI};
}

double QORPolyPPTopologicalSpaceSO2::SqDistance(const double* a, const double* b) const {
  double turn = std::abs(a[0] - b[0]);
  // From 3 to -3 the difference of 6 becomes -0.283, and squaring drops the sign.
  if (IsFullTurn(0) && turn > QORPI) turn = std::remainder(turn, QOR2PI);
  return turn * turn;
}

double QORPolyPPTopologicalSpaceSO2::SqDistanceInterval(int index, double x, double low, double high) const {
  return SqAngleInterval(index, x, low, high);
}

void QORPolyPPTopologicalSpaceSO2::GetImage(const double* point, double* image) const {
  image[0] = std::cos(point[0]), image[1] = std::sin(point[0]);
}

void QORPolyPPTopologicalSpaceSO2::Interpolate(const double* a, const double* b, double t,
                                               double* result) const {
  if (!IsFullTurn(0)) return QORPolyPPTopologicalSpace::Interpolate(a, b, t, result);
  double turn = b[0] - a[0];
  if (std::abs(turn) > QORPI) turn = std::remainder(turn, QOR2PI);
  // The sum can leave the limits: from 3 to -3 it reaches 3.283 at the end, which becomes -3.
  result[0] = BoundedAngle(0, a[0] + t * turn);
}

HRESULT QORPolyPPTopologicalSpaceSO2::ClampToLimits(double* point) const {
  return IsFullTurn(0) ? S_OK : QORPolyPPTopologicalSpace::ClampToLimits(point);
}
