#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "JUVSysJSONValue.h"
#include "QORMathPoint.h"
#include "QORPolyOBB.h"
#include "QORPolyPPConfigurationFilter.h"
#include "QORPolyPPPath.h"
#include "QORPolyPathPlanningSolverCallback.h"

class QORPolyAssemblyPathPlanning3DChecker;
class QORPolyPPDefinition;
class QORPolyPPRobotChecker;

/// Tells whether a moving thing may take a configuration. Derive from it, test one configuration, and the
/// base tests the straight segments between two: configurations at most a step apart, so every point of a
/// free segment is at most half a step from one that was tested. Tell what the thing meets on its way as
/// well, and it also passes through nothing that is thinner.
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

  /// Which way the thing moves along the segment under test: as given, or from its end to its beginning.
  enum DirectionInBiDirectionalSearch : int { Forward = 1, Backward = -1 };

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

  /// Is told of each configuration that one checker tests by itself, as those of assemblies and robots do.
  /// Most of a straight way needs no such test, unless a derived class may have rules of its own. Checkers of
  /// the caller's own call `NotifyTestObservers`.
  class QOR_EXPORT TestObserver : public QORPolyRefCounted {
   public:
    virtual void OnTest(const QORPolyPPPosition& configuration, const Collision& collision) = 0;
  };

  /// For checkers that keep statistics: one of these serves the checkers of all threads at once.
  class QOR_EXPORT StatCallBack : public QORPolyRefCounted {
   public:
    virtual void StartTestConfig(const QORPolyPPPosition& /*configuration*/, int /*threadIndex*/) {}
    /// Reports the result of a test. Only the type of the collision is set.
    virtual void EndTestConfig(const Collision&, const QORPolyPPPosition& /*configuration*/,
                               int /*threadIndex*/) {}
    virtual void OnRejectConfig(const Collision&, const QORPolyPPPosition& configuration,
                                int threadIndex) = 0;
  };

  QORPolyPPConfigurationChecker() = default;

  /// Returns true if the checker is of the class with this name, or of one derived from it.
  virtual bool IsA(const char* className) const;
  // These return the checker itself if it is of that kind, else null.
  virtual QORPolyAssemblyPathPlanning3DChecker* CastToAssemblyChecker() { return nullptr; }
  virtual const QORPolyAssemblyPathPlanning3DChecker* CastToAssemblyChecker() const { return nullptr; }
  virtual QORPolyPPRobotChecker* CastToRobotChecker() { return nullptr; }
  virtual const QORPolyPPRobotChecker* CastToRobotChecker() const { return nullptr; }

  /// Tests one configuration. With `measure`, a checker that knows the distance to obstacles returns that as
  /// well.
  virtual Collision TestConfiguration(const QORPolyPPPosition& configuration, unsigned char measure) = 0;
  /// Returns an independent checker for another thread, which may run at the same time. The base returns
  /// null: then planning uses the caller's thread only. A class that derives from another checker overrides
  /// this along with anything else, since threads take only clones of the same class.
  virtual zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const { return {}; }

  /// What is known about the steps of a segment before a configuration between its ends is tested.
  struct OpenWay {
    unsigned nbFree = 0;         ///< of the first steps, in which nothing is met
    unsigned nbReachable = ~0u;  ///< behind so many steps is an obstacle, however thin
  };
  /// Tells what stands in the way from a to b, which is straight in the given space and cut into equal steps.
  /// With `isLeaving`, a lies inside an obstacle or touches it: then only what is entered stands in the way.
  /// The base knows nothing. A class that accepts what the checker above it refuses overrides this as well:
  /// otherwise such a thing still stands in the way.
  virtual OpenWay FindOpenWay(const QORPolyPPCartesianProduct& /*space*/, const QORPolyPPPosition& /*a*/,
                              const QORPolyPPPosition& /*b*/, unsigned /*nbSteps*/, bool /*isLeaving*/) {
    return {};
  }
  /// Tells the same to segment tests, so that nothing can be jumped over between two configurations. Starts
  /// and targets are taken as free: an end that is refused itself may still be left or reached.
  OpenWay FindOpenWayBetweenEnds(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
                                 const QORPolyPPPosition& b, unsigned nbSteps);

  // A segment has the result `NoResult` if its configurations cannot be counted, or if one of them is
  // `Invalid`.

  /// Tests the configurations between a and b, in order from a.
  virtual CollisionType TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPosition& b);
  /// Tests the configurations between a and b, and then b. `lastValid` receives the last one before the first
  /// that is refused: b itself if all are accepted, null if there is none. Returns the code of the last one
  /// that was tested.
  virtual CollisionType TestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b,
                                           QORPolyPPPositionPtr& lastValid, bool useDistance);
  /// Does the same for tight loops: it interpolates in the given space, and only as far as the test gets.
  virtual CollisionType TestConfigurationsCached(const QORPolyPPCartesianProduct& space,
                                                 const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b,
                                                 QORPolyPPPositionPtr& lastValid, bool useDistance);
  /// Returns a result for each configuration between a and b, in order from a, which tells where a segment is
  /// free and where not. The way is measured without the problem's own distance; the third argument only
  /// tells this form from the first.
  virtual std::vector<CollisionType> TestConfigurations(const QORPolyPPPosition& a,
                                                        const QORPolyPPPosition& b, unsigned);
  /// Tests the configurations between a and b, the middle one first, which finds a collision sooner.
  virtual CollisionType FastTestConfigurations(const QORPolyPPPosition& a, const QORPolyPPPosition& b);
  /// Segment tests use their configurations again and again, unless somebody holds on to one. This makes so
  /// many of them ahead of time.
  virtual void InitCache(const QORPolyPPCartesianProduct& space, unsigned count);
  /// Returns the path with all configurations at which its segments are tested.
  QORPolyPPPath InterpolatePath(const QORPolyPPPath& path, bool useDistance) const;

  /// Stops a running segment test at its next configuration, and every later one too until the flag is taken
  /// back. It may be called from any thread.
  virtual void InterruptSegmentTest(bool interrupt);
  bool IsInterrupted() const { return _interrupted; }

  /// Returns the largest step between two configurations that are tested, which is the scale times the
  /// factor. Setting the scale also sets the steering distance, to a quarter of it.
  double GetInterpolationStep() const { return _distanceScale * _precisionDistanceFactor; }
  double GetPrecisionDistanceFactor() const { return _precisionDistanceFactor; }
  void SetPrecisionDistanceFactor(double factor);
  /// The precision can also be set by name: the factors 0.01, 0.001 and 0.0001. Setting `OtherLevel` takes
  /// the finest.
  LevelOfDetail GetPrecisionLevel() const;
  void SetPrecisionLevel(LevelOfDetail level);
  double GetDistanceScale() const { return _distanceScale; }
  void SetDistanceScale(double scale);
  /// Returns how far a planner goes at once.
  double GetSteeringDistance() const { return _steeringDistance; }
  void SetSteeringDistance(double distance) { _steeringDistance = distance; }
  DirectionInBiDirectionalSearch GetDirectionInBiDirSearch() const { return _direction; }
  void SetDirectionInBiDirSearch(DirectionInBiDirectionalSearch direction) { _direction = direction; }

  /// These return a failure for a null filter.
  HRESULT AddFilter(zul::SharedPtr<QORPolyPPConfigurationFilter> filter);
  HRESULT RemoveFilter(const QORPolyPPConfigurationFilter* filter);
  /// Removes all filters. They are counted, so the argument changes nothing.
  void RemoveAllFilters(bool /*destroy*/ = false) { _filters.clear(); }
  const std::vector<zul::SharedPtr<QORPolyPPConfigurationFilter>>& GetFilters() const { return _filters; }
  void SetFilterGuidingSegment(int segment);

  void RegisterTestObserver(zul::SharedPtr<TestObserver> observer);
  void UnregisterTestObserver(const TestObserver* observer) { std::erase(_testObservers, observer); }

  /// Returns the solver's callback, which hears of the same tests as the test observers.
  const zul::SharedPtr<QORPolyPathPlanningSolverCallback>& GetConfigurationCallBack() const {
    return _callback;
  }
  void SetConfigurationCallBack(zul::SharedPtr<QORPolyPathPlanningSolverCallback> callback) {
    _callback = std::move(callback);
  }

  /// Is called by the solver, which tells the checker of each worker thread its number, and whether coarse
  /// hulls may stand for the obstacles.
  virtual void SetWorker(int /*index*/, bool /*hullsOnly*/) {}
  /// Limits how many of the checkers that share a mutex and a count may look behind a hull at a time. Only
  /// checkers with hulls take notice.
  virtual void SetClashOriginalMutex(std::mutex*, std::atomic<int>* /*count*/, int /*limit*/) {}
  /// Returns what the solver's `ToJson` answers, around the solver's own settings. The definition has a start
  /// and a target.
  virtual JUVSysJSONValue GetScenario(const QORPolyPPDefinition&, const JUVSysJSONValue& /*solver*/,
                                      const std::string& /*name*/) const {
    return JUVSysJSONObject();
  }
  /// Returns the box of the moving thing, which is empty unless somebody has set it.
  const QORPolyOBB& GetOBB() const { return _box; }
  void SetOBB(const QORPolyOBB& box) { _box = box; }
  /// Makes a checker that stops at the first obstacle look at all of them and answer the worst.
  virtual void SetForceComputeWorst(bool /*force*/) {}

 protected:
  /// A checker that depends on this one, and has to outlive its record here. It follows all changes of scale
  /// and precision, and filters that are added or removed one by one.
  struct PPCheckerObserver {
    QORPolyPPConfigurationChecker* checker;
  };
  /// How far the segment test is that runs, or was the last.
  struct SegmentProgress {
    const QORPolyPPRRTNode* startNode = nullptr;  ///< of its first configuration; null between tests
    unsigned count = ~0u;                         ///< configurations between its ends
    unsigned index = ~0u;                         ///< the one under test, from 0; `count` for the end
    unsigned finishedSegments = 0;                ///< by this checker so far
  };

  /// Takes over the settings and clones the filters; callback and observers stay behind.
  QORPolyPPConfigurationChecker(const QORPolyPPConfigurationChecker& other);
  /// Returns true if all filters accept the placement.
  bool FilterConfiguration(const QORMathTransformation& placement) const;
  const SegmentProgress& GetSegmentProgress() const { return _progress; }
  /// Tells the test observers and the solver's callback.
  void NotifyTestObservers(const QORPolyPPPosition& configuration, const Collision& collision) const;
  void RegisterObserver(PPCheckerObserver observer);
  void UnregisterObserver(PPCheckerObserver observer);
  /// Lets go of all observers. A solver does so too when it ends.
  void DestroyObservers() { _observers.clear(); }

 private:
  friend class QORPolyPathPlanningSolver;
  class SegmentTest;
  OpenWay FindOpenWayFrom(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a,
                          const QORPolyPPPosition& b, unsigned nbSteps);

  double _precisionDistanceFactor = 0.01;
  double _distanceScale = 10.0;
  double _steeringDistance = 2.5;
  DirectionInBiDirectionalSearch _direction = Forward;
  QORPolyOBB _box;
  std::atomic<bool> _interrupted = false;
  std::vector<zul::SharedPtr<QORPolyPPConfigurationFilter>> _filters;
  zul::SharedPtr<QORPolyPathPlanningSolverCallback> _callback;
  std::vector<PPCheckerObserver> _observers;
  std::vector<zul::SharedPtr<TestObserver>> _testObservers;
  std::vector<QORPolyPPPositionPtr> _cache;  ///< what segment tests interpolate into
  SegmentProgress _progress;
};
