/*
 * Draws points around a centre in the plane and in space. The short versions clamp the result to
 * the limits; those with a ratio split a length between moving and turning, and return the turning
 * part in rotationLength for the rotation space to use. They leave the point unclamped, so the
 * caller has to do it.
 */
#include "QORPolyConcentricIterator.h"
#include "QORPolyPPRandomDirection.h"
#include "QORPolyPPTopologicalSpaceR2.h"
#include "QORPolyPPTopologicalSpaceR3.h"

void QORPolyPPTopologicalSpaceR2::GetRandomPoint(const double* center, double radius, double* point) const {
  // Half the draws fall within half the radius, a quarter of the disc, so points are denser near
  // the centre.
  const double distance = radius * _generator->DoubleRand();
  const double angle = QOR2PI * _generator->DoubleRand();
  point[0] = Clamped(0, center[0] + distance * std::cos(angle));
  point[1] = Clamped(1, center[1] + distance * std::sin(angle));
}

void QORPolyPPTopologicalSpaceR3::GetRandomPoint(const double* center, double radius, double* point) const {
  const double distance = radius * _generator->DoubleRand();
  const QORMathVector move = distance * QORPolyPPRandomDirection(*_generator);
  for (int i = 0; i < 3; ++i) point[i] = Clamped(i, center[i] + move[i]);
}

void QORPolyPPTopologicalSpaceR3::GetRandomPoint(const double* center, double rMin, double rMax, double ratio,
                                                 double& rotationLength, double* point) const {
  GetRandomPoint(center, rMin, rMax, nullptr, ratio, rotationLength, nullptr, point);
}

void QORPolyPPTopologicalSpaceR3::GetRandomPoint(const double* center, double rMin, double rMax,
                                                 QORPolyConcentricIterator* iterator, double ratio,
                                                 double& rotationLength, double* rotation,
                                                 double* point) const {
  const double whole = rMin + (rMax - rMin) * _generator->DoubleRand();
  const QORMathVector direction = QORPolyPPRandomDirection(*_generator);
  double length = whole;
  rotationLength = 0;
  if (ratio > 0) {
    // The two parts are the legs of a right triangle: a whole of 5 and a draw of 0.6 give 3 for
    // moving and 4 for turning.
    length *= _generator->DoubleRand();
    rotationLength = std::sqrt(whole * whole - length * length);
    if (_generator->DoubleRand() <= 0.5) rotationLength = -rotationLength;
    // Comes after the root, which would be zero with the full length.
    if (ratio >= 1) length = whole;
    if (iterator && rotation)
      iterator->ComputeRandomRotation(*_generator, _axisRadii, rotationLength, rotation);
  }
  if (iterator) iterator->SetDrawnDirection(direction);
  for (int i = 0; i < 3; ++i) point[i] = center[i] + length * direction[i];
}

void QORPolyPPTopologicalSpaceR3::GetPoint(const double* center, double radius,
                                           QORPolyConcentricIterator* iterator, double ratio,
                                           double& rotationLength, double* rotation, double* point) const {
  // Stays zero without an iterator, and the centre itself is then returned.
  double direction[3] = {};
  if (iterator) iterator->GetRectifiedTranslation(direction);
  rotationLength = 0;
  if (ratio > 0) {
    // The share only serves to find the turning part; the move below keeps the full radius.
    const double share = radius * _generator->DoubleRand();
    rotationLength = std::sqrt(radius * radius - share * share);
    if (_generator->DoubleRand() <= 0.5) rotationLength = -rotationLength;
    if (iterator && rotation)
      iterator->ComputeRandomRotation(*_generator, _axisRadii, rotationLength, rotation);
  }
  for (int i = 0; i < 3; ++i) point[i] = center[i] + radius * direction[i];
}
