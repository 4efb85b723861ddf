#pragma once

#include "QORMathPoint.h"

namespace Poly::Measures {

/// Mean of positions by weight. It is taken from the first of them, so that no digits are lost far from the
/// origin of space.
class WeightedMean {
 public:
  void Add(const QORMathPoint& position, double weight) {
    if (_weight == 0) _first = position;
    _weight += weight;
    _sum += weight * (position - _first);
  }
  double GetWeight() const { return _weight; }
  /// Returns the mean, or the origin if there was no weight.
  QORMathPoint Get() const { return _weight == 0 ? QORMathPoint() : _first + _sum / _weight; }

 private:
  QORMathPoint _first;
  QORMathVector _sum;
  double _weight = 0;
};

}  // namespace Poly::Measures
