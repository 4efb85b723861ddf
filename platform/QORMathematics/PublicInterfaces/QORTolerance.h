#pragma once

#include "QORExport.h"
#include "QORMathConstants.h"

/// What counts as equal, small or infinite in the model space, whose lengths are millimetres. Values are
/// known at compile time, so that static initialisers may use them.
class QOR_EXPORT QORTolerance {
 public:
  constexpr QORTolerance() = default;

  /// Smallest length that means something: positions closer than this are the same.
  constexpr double GetResolution() const { return _resolution; }
  /// Rounding noise of a computed length; shorter moves are none.
  constexpr double GetLengthEpsilon() const { return _lengthEpsilon; }
  /// Rounding noise of a number without unit: a sine, a barycentric coordinate, the length of a unit vector.
  constexpr double GetNumericEpsilon() const { return _numericEpsilon; }
  /// Times the size of the input gives a working tolerance.
  constexpr double GetRelativeFactor() const { return _relativeFactor; }
  /// Radians.
  constexpr double GetAngularTolerance() const { return _angular; }
  /// Limit of the model space on every axis.
  constexpr double GetLargestCoordinate() const { return _largestCoordinate; }
  /// Stands for "no distance yet"; its square is finite and below 1e36.
  constexpr double GetInfinite() const { return QORMathInfinite; }

  /// For which size of models the set is made. 0: parts measured in millimetres; each step up is for models
  /// that are a hundred times as large.
  constexpr int GetScaleCategory() const { return _scaleCategory; }

 private:
  friend constexpr QORTolerance GetIsolatedScaledQORTolerance(int level);

  int _scaleCategory = 0;
  double _resolution = 1e-3;
  double _lengthEpsilon = 1e-6;
  double _numericEpsilon = 1e-12;
  double _relativeFactor = 1e-10;
  double _angular = 1e-6;
  double _largestCoordinate = 1e6;
};

namespace qor_detail {
inline constexpr QORTolerance DefaultTolerance{};
}

/// The tolerances used where the caller gives none. Lives as long as the process.
constexpr const QORTolerance& QORGetDefaultTolerance() { return qor_detail::DefaultTolerance; }

/// The tolerances of a scale level from 1, for the smallest models, to 5. Level 3 is the default, and so is
/// every other number. All lengths grow by a hundred from level to level.
constexpr QORTolerance GetIsolatedScaledQORTolerance(int level) {
  constexpr int DefaultLevel = 3;
  constexpr double Scales[] = {1e-4, 1e-2, 1, 1e2, 1e4};
  QORTolerance tolerance;
  if (level < 1 || level > 5) return tolerance;
  tolerance._scaleCategory = level - DefaultLevel;
  tolerance._resolution *= Scales[level - 1];
  tolerance._lengthEpsilon *= Scales[level - 1];
  tolerance._largestCoordinate *= Scales[level - 1];
  return tolerance;
}
