#pragma once

#include <cmath>

#include "QORMathConstants.h"
#include "QORPolyUniformRandomGenerator.h"

/// Random numbers around a mean, in a bell curve. They come from a uniform generator, which belongs to the
/// caller and gives two numbers for each of them.
class QORPolyNormalRandomGenerator {
 public:
  QORPolyNormalRandomGenerator(double mean, double deviation, QORPolyUniformRandomGenerator& source)
      : _mean(mean), _deviation(deviation), _source(&source) {}

  double DoubleRand() {
    const double radius = std::sqrt(-2.0 * std::log1p(-_source->DoubleRand()));
    return _mean + _deviation * radius * std::cos(QOR2PI * _source->DoubleRand());
  }

 private:
  double _mean, _deviation;
  QORPolyUniformRandomGenerator* _source;
};
