#pragma once

#include <array>
#include <optional>

#include "QORExport.h"
#include "QORMathConstants.h"
#include "QORMathVector.h"

class QORPolyUniformRandomGenerator;

/// Directions to try on spheres around a centre: a spiral that covers the sphere, or a cone, evenly and with
/// more trials on each larger sphere. A copy goes on exactly as the original would.
class QOR_EXPORT QORPolyConcentricIterator {
 public:
  /// The space has three dimensions. The trials of a sphere grow with `density`. With `iteration` 0 the
  /// caller draws directions of its own, and only counts here.
  QORPolyConcentricIterator(int /*dimension*/, int density, int iteration)
      : _density(density), _isPattern(iteration != 0) {}

  /// On the way back, so many trials of each sphere stay close to the last solution.
  void SetBackAndForth(int count) { _nbNearTrials = count; }
  /// The axis and the half angle of a cone. An axis without length restricts nothing.
  void SetRestictedArea(const double cone[4]);

  /// Starts on the next sphere, outwards for 1 and inwards for 0, and gives its number.
  int NextConcentricityNumber(int way);
  int NTrialsForThisConcentricity() const;
  /// Goes to the next trial; 0 when the sphere has none left.
  int IncrementInCurrentConcentricity() { return ++_trial < NTrialsForThisConcentricity(); }
  /// The present direction has led to a solution: further spheres try it first.
  void SetAlphaOld() { _solution = GetDirection(); }

  /// The unit direction of the present trial.
  void GetRectifiedTranslation(double direction[3]) const;
  void SetDrawnDirection(const QORMathVector& direction) { _drawn = direction; }
  /// Whether the drawn direction lies outside the cone; those of the pattern never do.
  bool ConeFiltered() const { return !_isPattern && _drawn.GetAngleTo(_axis) > _halfAngle; }
  /// Writes the axis and the angle of a random turn that carries the outside of a body about `length` far.
  /// The radii are the body's about the x, y and z axis.
  void ComputeRandomRotation(QORPolyUniformRandomGenerator& generator, const QORMathVector& radii,
                             double length, double rotation[4]) const;

  /// The largest angle between a trial and the axis.
  double getanglemax() const { return _halfAngle; }
  /// The present direction, and its angle to the axis.
  std::array<double, 4> getcurrentdir() const;

 private:
  QORMathVector GetDirection() const;

  int _density;
  bool _isPattern;
  int _nbNearTrials = 1;
  QORMathVector _axis{0, 0, 1}, _drawn{0, 0, 1};
  double _halfAngle = QORPI;
  int _sphere = 0, _trial = 0;
  std::optional<QORMathVector> _solution;
};
