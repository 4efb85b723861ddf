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

  // All samplers write into `point`, which may be the centre as well.

  /// Uniform inside the limits.
  virtual void GetRandomPoint(double* point) const;
  /// Inside the limits and a box widened by a length; one low and one high value for each coordinate.
  virtual void GetRandomPoint(const double* low, const double* high, double margin, double* point) const;
  /// Inside the limits, at most `radius` from the centre.
  virtual void GetRandomPoint(const double* center, double radius, double* point) const;
  /// A move between `rMin` and `rMax` long, shared between a translation and the rotation after it: with a
  /// `ratio` above 0 the translation takes a part and leaves the rest in `rotationLength`, the way that the
  /// rotation makes the body's outside travel. A `ratio` of 1 or more leaves the translation at full length.
  virtual void GetRandomPoint(const double* center, double rMin, double rMax, double ratio,
                              double& rotationLength, double* point) const;
  /// The same with an iterator that chooses the rotation: the translation leaves its axis and angle in the
  /// four values of `rotation`. Both may be null.
  virtual void GetRandomPoint(const double* center, double rMin, double rMax, QORPolyConcentricIterator*,
                              double ratio, double& rotationLength, double* /*rotation*/,
                              double* point) const {
    GetRandomPoint(center, rMin, rMax, ratio, rotationLength, point);
  }
  /// The neighbour at `radius` that the iterator names.
  virtual void GetPoint(const double* center, double radius, QORPolyConcentricIterator* iterator,
                        double ratio, double& rotationLength, double* rotation, double* point) const {
    GetRandomPoint(center, radius, radius, iterator, ratio, rotationLength, rotation, point);
  }

  virtual double SqDistance(const double* a, const double* b) const;
  /// Squared distance of one coordinate (from 0) to an interval.
  virtual double SqDistanceInterval(int index, double x, double low, double high) const;
  /// Writes an image of the point in flat space, `GetImageDimension` numbers long. No two images are farther
  /// apart than `SqDistance` says of their points, so searches for near points can skip by them.
  virtual void GetImage(const double* point, double* image) const;
  virtual unsigned GetImageDimension() const { return Dimension(); }

  /// The point at `t` of the way from a (0) to b (1).
  virtual void Interpolate(const double* a, const double* b, double t, double* result) const;
  /// Whether the way between two points of a way is a piece of it. Not so where limits bend the ways.
  virtual bool HasStraightSegments() const { return true; }

  /// Coordinates count from 1 here. Refuses an interval that is turned around or not a number. Before the
  /// first call no point is inside.
  HRESULT SetLimits(int coordinate, double low, double high);
  HRESULT GetLimits(int coordinate, double& low, double& high) const;
  bool IsInsideLimits(const double* point) const;
  /// S_FALSE when the space has nothing to clamp.
  virtual HRESULT ClampToLimits(double* point) const;

  // The same on points of their own, all of them of this space.
  Point GetRandomPoint() const;
  Point GetRandomPoint(const double* low, const double* high, double margin) const;
  Point GetRandomPoint(const Point& center, double radius) const;
  Point GetRandomPoint(const Point& center, double rMin, double rMax, double ratio,
                       double& rotationLength) const;
  double SqDistance(const Point& a, const Point& b) const { return SqDistance(a.data(), b.data()); }
  void Interpolate(const Point& a, const Point& b, double t, Point& result) const {
    Interpolate(a.data(), b.data(), t, result.data());
  }
  Point Interpolate(const Point& a, const Point& b, double t) const;
  /// `count` points evenly between a and b, which are not among them.
  std::vector<Point> Interpolate(const Point& a, const Point& b, unsigned count) const;
  bool IsInsideLimits(const Point& point) const { return IsInsideLimits(point.data()); }
  /// E_INVALIDARG for a point of another space.
  HRESULT ClampToLimits(Point& point) const;

  /// For the generator of a clone: drawn from this space's own, so that one seed decides all that follows.
  unsigned DrawSeed() const;
  /// The same space, drawing from another generator.
  virtual std::unique_ptr<QORPolyPPTopologicalSpace> Clone(
      QORPolyUniformRandomGenerator& generator) const = 0;
  /// The same space with the same generator.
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

  /// [low - margin, high + margin] inside the limits of a coordinate (from 0).
  Interval Widened(int index, double low, double high, double margin) const;
  /// Limits that were never set leave it as it is.
  double Clamped(int index, double x) const;
  // Angles go round while their limits leave a full turn.
  bool IsFullTurn(int index) const;
  /// The same angle inside the limits, or the nearest limit where it does not go round.
  double BoundedAngle(int index, double angle) const;
  /// `SqDistanceInterval` of an angle.
  double SqAngleInterval(int index, double x, double low, double high) const;

  std::vector<Interval> _limits;  ///< one a coordinate
  QORPolyUniformRandomGenerator* _generator;
};
