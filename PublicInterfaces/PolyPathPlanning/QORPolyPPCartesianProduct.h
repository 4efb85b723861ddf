#pragma once

#include <concepts>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <typeinfo>
#include <vector>

#include "QORPolyPPConfigurationDistance.h"
#include "QORPolyPPPosition.h"
#include "QORPolyPPTopologicalSpace.h"

/// A configuration space: the ordered product of topological spaces, whose coordinates are numbered one after
/// the other. Everything but sampling only reads and may run on several threads at once. Configurations
/// given to it may belong to another space with as many coordinates, which it reads as its own.
class QOR_EXPORT QORPolyPPCartesianProduct : public QORPolyRefCounted {
 public:
  using Factors = std::vector<std::unique_ptr<QORPolyPPTopologicalSpace>>;
  /// The largest number of configurations on one segment.
  static constexpr unsigned MaxInterpolationSteps = 1 << 22;
  /// Stands for a number of configurations that cannot be counted.
  static constexpr unsigned Uncountable = ~0u;
  static constexpr double NoLimit = std::numeric_limits<double>::infinity();

  /// Makes the product of the factors, in their order. Null factors are left out.
  explicit QORPolyPPCartesianProduct(Factors factors,
                                     zul::SharedPtr<QORPolyPPConfigurationDistance> distance = {});
  QORPolyPPCartesianProduct(const QORPolyPPCartesianProduct&) = delete;
  QORPolyPPCartesianProduct& operator=(const QORPolyPPCartesianProduct&) = delete;
  /// Returns the same space with the same distance, which draws from another generator. A solver's threads
  /// work in such clones, so a derived class overrides this along with anything else.
  virtual zul::SharedPtr<QORPolyPPCartesianProduct> Clone(QORPolyUniformRandomGenerator& generator) const;
  /// Returns the same space with the same generators.
  virtual zul::SharedPtr<QORPolyPPCartesianProduct> Clone() const;

  unsigned Dimension() const { return static_cast<unsigned>(_index.size()); }
  const Factors& GetListOfTopoSpaces() const { return _factors; }
  /// Returns the first coordinate of a factor. Both are counted from 0.
  unsigned FirstCoordinate(int factor) const { return _first[factor]; }
  /// These return the factor that holds a coordinate, and which of its own coordinates that is. All are
  /// counted from 0.
  unsigned IdxSubSpace(int coordinate) const { return _index[coordinate].factor; }
  unsigned IdxDim(int coordinate) const { return _index[coordinate].local; }
  /// Returns a copy of a configuration's point in a factor, counted from 1 here, or nothing if there is no
  /// such factor.
  std::optional<QORPolyPPTopologicalPoint> GetSubPoint(const QORPolyPPPosition& position, int factor) const;

  /// Limits a coordinate, counted from 1 here. The codes are those of the factor.
  HRESULT SetSpaceLimits(int coordinate, double low, double high);
  HRESULT GetSpaceLimits(int coordinate, double& low, double& high) const;
  void GetSpaceLimits(std::vector<double>& low, std::vector<double>& high) const;
  /// Writes them into two arrays, low and high, which have room for all coordinates.
  void GetSpaceLimits(double* const limits[2]) const;
  bool IsInsideLimits(const QORPolyPPPosition& position) const;
  HRESULT ClampToLimits(QORPolyPPPosition& position) const;

  /// Returns the sum of the squared distances in all factors. Angles in radians count as much as lengths. A
  /// result above `limit` may be too small.
  double SquareL2Distance(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                          double limit = NoLimit) const;
  double L2Distance(const QORPolyPPPosition& a, const QORPolyPPPosition& b) const;
  /// Returns the squared distance. With `useDistance` that is the problem's own one, if there is one and it
  /// succeeds; in all other cases it is the plain one of `SquareL2Distance`.
  double SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b, bool useDistance,
                        double limit = NoLimit) const;
  double Distance(const QORPolyPPPosition& a, const QORPolyPPPosition& b, bool useDistance) const;
  /// Returns the problem's own distance, which may be null.
  const zul::SharedPtr<QORPolyPPConfigurationDistance>& GetDistance() const { return _distance; }
  /// Writes an image of the configuration in flat space, `GetImageDimension` numbers long. No two images are
  /// farther apart than `SquareDistance(..., true)` says, so searches for near configurations can skip by
  /// them. The dimension is 0 when the problem's own distance gives no images.
  void GetImage(const QORPolyPPPosition& position, double* image) const;
  unsigned GetImageDimension() const;
  double SqDistanceInterval(int coordinate, double x, double low, double high) const;

  /// Returns a configuration with these coordinates; missing ones are 0. With `check`, one outside the limits
  /// is reported, but made.
  QORPolyPPPositionPtr CreatePosition(const std::vector<double>& values, bool check) const;
  virtual QORPolyPPPositionPtr GetRandomPosition() const;
  /// Returns a random configuration in a box, given by one low and one high value for each coordinate and
  /// widened by a length. Returns null if values are missing.
  virtual QORPolyPPPositionPtr GetRandomPosition(const std::vector<double>& low,
                                                 const std::vector<double>& high, double margin) const;
  /// Does the same with two arrays, low and high.
  QORPolyPPPositionPtr GetRandomPosition(const double* const box[2], double margin) const;
  /// Returns a random configuration at most `radius` from the centre in each factor, or null unless the
  /// radius is above 0.
  virtual QORPolyPPPositionPtr GetRandomPosition(const QORPolyPPPosition& center, double radius) const;
  /// Returns a configuration that is `rMin` to `rMax` away, a way that translation and rotation share.
  /// Returns null unless 0 <= rMin < rMax.
  virtual QORPolyPPPositionPtr GetRandomPosition(const QORPolyPPPosition& center, double rMin, double rMax,
                                                 double ratio) const;
  /// Does the same with an iterator, which chooses the rotation and hears of the direction. It may be null.
  virtual QORPolyPPPositionPtr GetRandomPosition(const QORPolyPPPosition& center, double rMin, double rMax,
                                                 QORPolyConcentricIterator* iterator, double ratio) const;
  /// Returns the neighbour at `radius` in the iterator's present direction, or null for a radius below 0.
  virtual QORPolyPPPositionPtr GetPosition(const QORPolyPPPosition& center, double radius,
                                           QORPolyConcentricIterator* iterator, double ratio) const;

  /// Returns how many configurations between a and b keep neighbours closer than about a step. Returns
  /// `Uncountable` if the step is not above 0, the length is not finite, or they are more than
  /// `MaxInterpolationSteps`.
  virtual unsigned GetInterpolationStep(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double step,
                                        bool useDistance) const;
  // A derived class may have a way of its own between two configurations. The forms that count call each
  // other in the order in which they stand here, so overriding the last is enough. An override may return
  // null or a configuration of the type `Invalid` where there is none. Segment tests go the same way.

  /// Returns the configuration at `t` of the way from a (0) to b (1).
  virtual QORPolyPPPositionPtr Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                           double t) const;
  /// Returns as many configurations between a and b as `GetInterpolationStep` says, and none if they cannot
  /// be counted.
  virtual std::vector<QORPolyPPPositionPtr> Interpolates(const QORPolyPPPosition& a,
                                                         const QORPolyPPPosition& b, double step,
                                                         bool useDistance) const;
  virtual std::vector<QORPolyPPPositionPtr> Interpolates(const QORPolyPPPosition& a,
                                                         const QORPolyPPPosition& b, unsigned count) const;
  /// Returns as many configurations as `GetInterpolationStep` says, and writes their number to `count`.
  virtual std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& a,
                                                        const QORPolyPPPosition& b, double step,
                                                        unsigned& count, bool useDistance) const;
  /// Returns `count` configurations evenly between a and b, which are not among them, and none for
  /// `Uncountable`.
  virtual std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& a,
                                                        const QORPolyPPPosition& b, unsigned count) const;
  /// The same: a whole number is a count, never a fraction of the way.
  template <std::integral Count>
  std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                Count count) const {
    return Interpolate(a, b, count > 0 ? static_cast<unsigned>(count) : 0u);
  }

  // These go straight in each factor, whatever a derived class says.

  /// Writes the configuration at `t`.
  void InterpolateStraight(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double t,
                           QORPolyPPPosition& result) const;
  /// Writes `count` configurations into the first entries of a list, which grows when it is too short.
  /// Entries of this space that nobody else holds are used again.
  void InterpolateCached(const QORPolyPPPosition& a, const QORPolyPPPosition& b, unsigned count,
                         std::vector<QORPolyPPPositionPtr>& cache) const;
  /// Returns true if the space may go another way than that. Every derived class is taken to do so.
  bool HasOwnWay() const { return typeid(*this) != typeid(QORPolyPPCartesianProduct); }
  /// Returns true if it goes that way, and every piece of the way does so between its own ends.
  virtual bool GoesStraight() const { return !HasOwnWay() && HasStraightSegments(); }
  /// Makes it an ordinary configuration of this space that nobody else holds: the same one if possible.
  void Recycle(QORPolyPPPositionPtr& position) const;
  /// Returns true if every piece of a segment is the segment between its own ends, so that it needs no test
  /// of its own.
  virtual bool HasStraightSegments() const;
  /// Returns true if limits tear the segment apart between two configurations that are tested at this step.
  /// Where the shorter turn leads round the far side, an angle waits at one limit and then jumps to the
  /// other. Planners avoid such segments.
  bool HasJump(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double step) const;

  /// Returns the dimension and the limits as text, a line each.
  std::string toDump() const;

 protected:
  ~QORPolyPPCartesianProduct() override = default;

 private:
  struct Place {
    unsigned factor, local;
  };

  Factors _factors;
  std::vector<unsigned> _first;                              ///< of each factor
  std::vector<Place> _index;                                 ///< where each coordinate lives
  zul::SharedPtr<QORPolyPPConfigurationDistance> _distance;  ///< may be null
};

using QORPolyPPSpacePtr = zul::SharedPtr<const QORPolyPPCartesianProduct>;
