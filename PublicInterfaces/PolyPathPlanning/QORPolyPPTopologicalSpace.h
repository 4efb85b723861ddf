#pragma once

#include <memory>
#include <vector>

#include "QORPolyPPTopologicalPoint.h"
#include "QORResult.h"

class QORPolyConcentricIterator;
class QORPolyUniformRandomGenerator;

/// One factor of a configuration space: knows how to sample, measure, interpolate and bound its own
/// coordinates. The operations that a kind of space overrides work on `Dimension` doubles, so that they can
/// lie inside a configuration; those on points of their own, further down, call them.
///
/// Sampling draws from a generator that the space does not own, so spaces that share a generator are sampled
/// by one thread at a time; everything else only reads.
class QOR_EXPORT QORPolyPPTopologicalSpace {
 public:
  using Point = QORPolyPPTopologicalPoint;

  virtual ~QORPolyPPTopologicalSpace() = default;

  unsigned Dimension() const { return static_cast<unsigned>(_limits.size()); }

  // All samplers write into `point`, which may be the same array as the centre.

  /// Draws a point uniformly inside the limits.
  virtual void GetRandomPoint(double* point) const;
  /// Draws a point inside the limits and a box, which has one low and one high value for each coordinate and
  /// is widened by a length.
  virtual void GetRandomPoint(const double* low, const double* high, double margin, double* point) const;
  /// Draws a point inside the limits and at most `radius` from the centre.
  virtual void GetRandomPoint(const double* center, double radius, double* point) const;
  /// Draws a point that is `rMin` to `rMax` away, a way that a translation shares with the rotation after it.
  /// With a `ratio` above 0 the translation takes a part and leaves the rest in `rotationLength`, the way
  /// that the rotation makes the body's outside travel. A `ratio` of 1 or more leaves the translation at full
  /// length.
  virtual void GetRandomPoint(const double* center, double rMin, double rMax, double ratio,
                              double& rotationLength, double* point) const;
  /// Does the same with an iterator that chooses the rotation: the translation leaves its axis and angle in
  /// the four values of `rotation`. Both may be null.
  virtual void GetRandomPoint(const double* center, double rMin, double rMax, QORPolyConcentricIterator*,
                              double ratio, double& rotationLength, double* /*rotation*/,
                              double* point) const {
    GetRandomPoint(center, rMin, rMax, ratio, rotationLength, point);
  }
  /// Writes the neighbour at `radius` that the iterator names.
  virtual void GetPoint(const double* center, double radius, QORPolyConcentricIterator* iterator,
                        double ratio, double& rotationLength, double* rotation, double* point) const {
    GetRandomPoint(center, radius, radius, iterator, ratio, rotationLength, rotation, point);
  }

  virtual double SqDistance(const double* a, const double* b) const;
  /// Returns the squared distance of one coordinate, counted from 0, to an interval.
  virtual double SqDistanceInterval(int index, double x, double low, double high) const;
  /// Writes an image of the point in flat space, `GetImageDimension` numbers long. No two images are farther
  /// apart than `SqDistance` says of their points, so searches for near points can skip by them.
  virtual void GetImage(const double* point, double* image) const;
  virtual unsigned GetImageDimension() const { return Dimension(); }

  /// Writes the point at `t` of the way from a (0) to b (1).
  virtual void Interpolate(const double* a, const double* b, double t, double* result) const;
  /// Returns true if the way between two points of a way is always a piece of it. That is not so where limits
  /// bend the ways.
  virtual bool HasStraightSegments() const { return true; }

  /// Limits a coordinate, counted from 1 here. Refuses an interval that is turned around or not a number.
  /// Before the first call no point is inside.
  HRESULT SetLimits(int coordinate, double low, double high);
  HRESULT GetLimits(int coordinate, double& low, double& high) const;
  bool IsInsideLimits(const double* point) const;
  /// Moves the point inside the limits. Returns S_FALSE if the space has nothing to clamp.
  virtual HRESULT ClampToLimits(double* point) const;

  // These do the same with points of their own, which all have to be of this space.
  Point GetRandomPoint() const;
  Point GetRandomPoint(const double* low, const double* high, double margin) const;
  Point GetRandomPoint(const Point& center, double radius) const;
  Point GetRandomPoint(const Point& center, double rMin, double rMax, QORPolyConcentricIterator* iterator,
                       double ratio, double& rotationLength, double* rotation) const;
  Point GetPoint(const Point& center, double radius, QORPolyConcentricIterator* iterator, double ratio,
                 double& rotationLength, double* rotation) const;
  double SqDistance(const Point& a, const Point& b) const { return SqDistance(a.data(), b.data()); }
  void Interpolate(const Point& a, const Point& b, double t, Point& result) const {
    Interpolate(a.data(), b.data(), t, result.data());
  }
  Point Interpolate(const Point& a, const Point& b, double t) const;
  /// Returns `count` points evenly between a and b, which are not among them.
  std::vector<Point> Interpolate(const Point& a, const Point& b, unsigned count) const;
  bool IsInsideLimits(const Point& point) const { return IsInsideLimits(point.data()); }
  /// Does the same, and returns E_INVALIDARG for a point of another space.
  HRESULT ClampToLimits(Point& point) const;

  /// Returns a seed for the generator of a clone. It is drawn from this space's own generator, so that one
  /// seed decides all that follows.
  unsigned DrawSeed() const;
  /// Returns the same space, which draws from another generator.
  virtual std::unique_ptr<QORPolyPPTopologicalSpace> Clone(
      QORPolyUniformRandomGenerator& generator) const = 0;
  /// Returns the same space with the same generator.
  std::unique_ptr<QORPolyPPTopologicalSpace> Clone() const { return Clone(*_generator); }

 protected:
  struct Interval {
    double low = 1e50, high = -1e50;
    double Range() const { return high - low; }
    double At(double u) const { return low + u * (high - low); }
  };

  QORPolyPPTopologicalSpace(unsigned dimension, QORPolyUniformRandomGenerator& generator)
      : _limits(dimension), _generator(&generator) {}
  QORPolyPPTopologicalSpace(const QORPolyPPTopologicalSpace&) = default;
  QORPolyPPTopologicalSpace& operator=(const QORPolyPPTopologicalSpace&) = default;
  QORPolyPPTopologicalSpace(const QORPolyPPTopologicalSpace& other, QORPolyUniformRandomGenerator& generator)
      : _limits(other._limits), _generator(&generator) {}

  /// Returns the interval [low - margin, high + margin], cut to the limits of a coordinate, which is counted
  /// from 0.
  Interval Widened(int index, double low, double high, double margin) const;
  /// Returns the value inside the limits of a coordinate. Limits that were never set leave it as it is.
  double Clamped(int index, double x) const;
  // Returns true if an angle goes round, which it does while its limits leave a full turn.
  bool IsFullTurn(int index) const;
  /// Returns the same angle inside the limits, or the nearest limit if the coordinate does not go round.
  double BoundedAngle(int index, double angle) const;
  /// Returns what `SqDistanceInterval` does, but for an angle.
  double SqAngleInterval(int index, double x, double low, double high) const;

  std::vector<Interval> _limits;  ///< one a coordinate
  QORPolyUniformRandomGenerator* _generator;
};
