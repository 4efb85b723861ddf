#include "QORPolyPPRandomDirection.h"
#include "QORPolyPPTopologicalSpaceR2.h"
#include "QORPolyPPTopologicalSpaceR3.h"

void QORPolyPPTopologicalSpaceR2::GetRandomPoint(const double* center, double radius, double* point) const {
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
  const double whole = rMin + (rMax - rMin) * _generator->DoubleRand();
  const QORMathVector direction = QORPolyPPRandomDirection(*_generator);
  double length = whole;
  rotationLength = 0;
  if (ratio > 0) {
    length *= _generator->DoubleRand();
    rotationLength = std::sqrt(whole * whole - length * length);
    if (_generator->DoubleRand() <= 0.5) rotationLength = -rotationLength;
    if (ratio >= 1) length = whole;
  }
  for (int i = 0; i < 3; ++i) point[i] = center[i] + length * direction[i];
}
