#pragma once

#include <span>

#include "QORMathPoint.h"

namespace Poly::Builders {

/// Guesses from the coordinates of a model how exact they are: they may have gone through single precision,
/// or through a file with few decimals.
class PolyAccuracy {
 public:
  explicit PolyAccuracy(std::span<const QORMathPoint> points);

  /// How far a point may lie from the form that it belongs to, at the very most.
  double GetTolerance() const { return 1e-5 * _size + _rounding; }
  /// The normal of a narrower triangle means nothing.
  double GetLeastWidth() const { return 1e-6 * _size + (_isDesigned ? 0 : _rounding); }

 private:
  double _size;
  double _rounding;  ///< several times what may have been cut off
  bool _isDesigned;  ///< so few different numbers are round because somebody chose them
};

}  // namespace Poly::Builders
