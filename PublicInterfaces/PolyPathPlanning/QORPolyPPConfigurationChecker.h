#pragma once

#include <atomic>
#include <vector>

#include "QORMathPoint.h"
#include "QORPolyPPConfigurationFilter.h"
#include "QORPolyPPPath.h"
#include "QORPolyPathPlanningSolverCallback.h"

/// Tells whether a moving thing may take a configuration. Derive from it, test one configuration, and the
/// base tests the straight segments between two: configurations at most a step apart, so every point of a
/// free segment is at most half a step from one that was tested.
///
/// One checker tests one segment at a time; threads use clones.
class QOR_EXPORT QORPolyPPConfigurationChecker : public QORPolyRefCounted {
 public:
  /// Below `Clash` a configuration is accepted. A segment has the largest code met on it.
  enum CollisionType {
    Free = 0,
    Contact = 1,
    AllowedPenetration = 2,
    Clash = 3,
    Filtered = 4,
    NoResult = 5,  ///< nothing could be tested
    Interrupted = 6,
  };

  enum LevelOfDetail { OtherLevel = 0, CoarseLevel = 1, MediumLevel = 2, FineLevel = 3 };

  /// What a test found; a value below 0 was not measured.
  struct Collision {
    CollisionType m_type = NoResult;
    double m_penetration = -1, m_distance = -1, m_volume = -1;  ///< largest, smallest, largest
    int m_firstId = -1, m_secondId = -1;                        ///< the objects that decided
    QORMathPoint m_point;                                       ///< where they meet

    Collision() = default;
    Collision(CollisionType type) : m_type(type) {}
    operator CollisionType() const { return m_type; }
  };

  QORPolyPPConfigurationChecker() = default;

  /// `measure` asks for the distance as well, where the checker knows one.
  virtual Collision TestConfiguration(const QORPolyPPPosition& configuration, bool measure) = 0;
  /// An independent checker for another thread, which may run at the same time. Null when there is none: then
  /// planning goes on the caller's thread only.
  virtual zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const { return {}; }

  /// What lies between a and b, in order from a.
  virtual CollisionType TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPosition& b);
  /// What lies between a and b, then b. `lastValid` is the last configuration before the first that is
  /// refused: b itself when all are accepted, null when there is none.
  virtual CollisionType TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b,
                                           QORPolyPPPositionPtr& lastValid, bool useDistance);
  /// What lies between a and b, in order from a, each with a result of its own: tells where a segment is free
  /// and where not.
  virtual std::vector<CollisionType> TestConfigurations(const QORPolyPPPosition& a,
                                                        const QORPolyPPPosition& b, bool useDistance);
  /// What lies between a and b, the middle first: finds a collision sooner.
  virtual CollisionType FastTestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPosition& b);
  /// The path with all configurations at which its segments are tested.
  QORPolyPPPath InterpolatePath(const QORPolyPPPath& path, bool useDistance) const;

  /// From any thread: a running segment test stops at its next configuration, and so does every later one
  /// until the flag is taken back.
  virtual void InterruptSegmentTest(bool interrupt);

  /// The step is the scale times the factor; the scale also sets the steering distance, to a quarter.
  double GetInterpolationStep() const { return _distanceScale * _precisionDistanceFactor; }
  double GetPrecisionDistanceFactor() const { return _precisionDistanceFactor; }
  void SetPrecisionDistanceFactor(double factor) { _precisionDistanceFactor = factor; }
  /// The factors 0.01, 0.001 and 0.0001 by name; setting `OtherLevel` takes the finest.
  LevelOfDetail GetPrecisionLevel() const;
  void SetPrecisionLevel(LevelOfDetail level);
  double GetDistanceScale() const { return _distanceScale; }
  void SetDistanceScale(double scale) { _distanceScale = scale, _steeringDistance = scale / 4; }
  /// How far a planner goes at once.
  double GetSteeringDistance() const { return _steeringDistance; }
  void SetSteeringDistance(double distance) { _steeringDistance = distance; }
  /// +1 while configurations lead from the start, -1 while they lead to the target.
  int GetDirectionInBiDirSearch() const { return _direction; }
  void SetDirectionInBiDirSearch(int direction) { _direction = direction; }

  HRESULT AddFilter(zul::SharedPtr<QORPolyPPConfigurationFilter> filter);
  HRESULT RemoveFilter(const QORPolyPPConfigurationFilter* filter);
  void RemoveAllFilters() { _filters.clear(); }
  const std::vector<zul::SharedPtr<QORPolyPPConfigurationFilter>>& GetFilters() const { return _filters; }
  void SetFilterGuidingSegment(int segment);

  /// Told of tested configurations by checkers that do so.
  const zul::SharedPtr<QORPolyPathPlanningSolverCallback>& GetConfigurationCallBack() const {
    return _callback;
  }
  void SetConfigurationCallBack(zul::SharedPtr<QORPolyPathPlanningSolverCallback> callback) {
    _callback = std::move(callback);
  }

  /// The solver tells the checker of each worker thread its number, and whether it may take coarse hulls of
  /// the obstacles for the obstacles.
  virtual void SetWorker(int /*index*/, bool /*hullsOnly*/) {}

 protected:
  /// Takes over the settings and clones the filters; the callback stays behind.
  QORPolyPPConfigurationChecker(const QORPolyPPConfigurationChecker& other);
  /// Whether all filters accept the placement.
  bool FilterConfiguration(const QORMathTransformation& placement) const;
  bool IsInterrupted() const { return _interrupted; }

 private:
  CollisionType Test(const QORPolyPPPosition& configuration, unsigned index, unsigned count);

  double _precisionDistanceFactor = 0.01;
  double _distanceScale = 10.0;
  double _steeringDistance = 2.5;
  int _direction = 1;
  std::atomic<bool> _interrupted = false;
  std::vector<zul::SharedPtr<QORPolyPPConfigurationFilter>> _filters;
  zul::SharedPtr<QORPolyPathPlanningSolverCallback> _callback;
};
