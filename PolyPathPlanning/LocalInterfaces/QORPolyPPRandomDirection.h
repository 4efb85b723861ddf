#pragma once

#include "QORMathConstants.h"
#include "QORMathVector.h"
#include "QORPolyUniformRandomGenerator.h"

/// Returns a unit vector; every direction is equally likely.
inline QORMathVector QORPolyPPRandomDirection(QORPolyUniformRandomGenerator& generator) {
  const double turn = QOR2PI * generator.DoubleRand() - QORPI;
  const double z = 2.0 * generator.DoubleRand() - 1.0;
  const double radius = std::sqrt(1.0 - z * z);
  return {radius * std::cos(turn), radius * std::sin(turn), z};
}
