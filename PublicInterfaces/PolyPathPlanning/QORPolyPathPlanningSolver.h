#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <vector>

#include "QORPolyPPSteeringOperator.h"
#include "QORPolyPathPlanningObserver.h"

class QORPolyPPManualExpander;
namespace Poly::Planning {

class QORPolyPPRace;

}  // namespace Poly::Planning
class QORPolyPPRRTThreadTask;
class QORPolyPPTreeGrower;
class QORPolyThreadPool;

/// Finds a way for a moving thing from configuration to configuration: the straight one if that is free, else
/// one through random trees. **The trees grow from the start only; `SetBidirectionalSolving(TwoTrees)` lets
/// them grow from both ends, which finds narrow places far more often.** Give it a checker and a problem,
/// then call `RunStep` on your own thread or `RunMT` to use several, until the answer is no longer S_FALSE.
/// One thread uses a solver at a time; callbacks and checkers do not call it. It tells much about its work,
/// which `QORZULOutput::SetOut` sends elsewhere or drops.
///
/// That the start and the targets themselves are free is taken on the caller's word. But if a target
/// definition offers several configurations, the solver aims at the first free one, and it refuses a pose
/// that a robot's inverse kinematics puts into an obstacle.
class QOR_EXPORT QORPolyPathPlanningSolver {
 public:
  enum DirectionMode : int {
    OneTree = 0,   ///< grows from the start and tries the target now and then
    TwoTrees = 1,  ///< grows from both and tries to join them
  };
  enum ExtensionMode : int {
    Uniform = 0,           ///< samples anywhere
    DynamicDomain = 1,     ///< refuses samples far behind an obstacle
    AroundRandomNode = 2,  ///< samples near its nodes, and every fifth time anywhere
  };
  enum Steering : int {
    Unbounded = 0,   ///< up to the sample
    ByDistance = 1,  ///< a steering distance at most
    Subdivided = 2,  ///< up to the sample, with a node every half steering distance
    ByOperator = 3,
  };
  /// From the share of extensions that got anywhere.
  enum DifficultyEvaluation { NotEvaluated = 0, VeryEasy, Easy, Medium, Hard, VeryHard };

  /// What a move costs; the base takes its length. Derive from it to make some moves dearer, such as turns,
  /// and set it with `SetRRTStarParameters`: only trees with `UseRRTStar` ask for costs. All threads of a run
  /// ask the same object at once.
  class QOR_EXPORT QORPolyPPCostFunction : public QORPolyRefCounted {
   public:
    virtual double Cost(const QORPolyPPPosition& a, const QORPolyPPPosition& b);
  };
  /// Trees that look for short ways instead of any way. The straight one may be dear, so it is not tried
  /// first.
  struct PPRRTStarParameters_st {
    bool UseRRTStar = false;  ///< a new node hangs below the near node that makes its way cheapest
    bool Rewire = false;      ///< and near nodes move below it when that is cheaper for them
    zul::SharedPtr<QORPolyPPCostFunction> CostFunction = zul::MakeShared<QORPolyPPCostFunction>();
    int NbNeighbors = 8;
  };

  /// Holds a reference on the checker, and takes its steering distance as it is now.
  explicit QORPolyPathPlanningSolver(QORPolyPPConfigurationChecker& checker);
  QORPolyPathPlanningSolver(const QORPolyPathPlanningSolver&) = delete;
  QORPolyPathPlanningSolver& operator=(const QORPolyPathPlanningSolver&) = delete;
  /// Stops the threads and waits for them.
  virtual ~QORPolyPathPlanningSolver();

  /// Forgets all trees and paths and starts on this problem. E_FAIL without a start and a target that are
  /// finite and have the same number of coordinates, and if all that the target definition offers is refused.
  /// Ends outside the limits are only reported.
  HRESULT SetProblemDefinition(zul::SharedPtr<QORPolyPPDefinition> definition);
  /// Does the same with a definition straight from `new`. That belongs to the solver from then on, also when
  /// this fails, so never pass what a `SharedPtr` holds by its plain pointer.
  HRESULT SetProblemDefinition(QORPolyPPDefinition* definition);
  const zul::SharedPtr<QORPolyPPDefinition>& GetProblemDefinition() const { return _definition; }
  /// Starts on the same problem again.
  HRESULT Reset();

  /// Works on the problem. Both runs return S_OK when the last target is reached, S_FALSE when there is more
  /// to do, and a failure otherwise. Where no way exists there is always more to do, so limit the number of
  /// calls. This one tries as often as `SetShotsNumberPerStep` says, and fails if the limits give no finite
  /// sample.
  HRESULT RunStep();
  /// Lets threads work and waits for their success, at most so many milliseconds; 0 starts them and does not
  /// wait. They go on until a later call finds the way or `Stop`. Each needs a checker of its own: without
  /// `Clone` there is none, and this fails. An exception of a checker comes out here.
  HRESULT RunMT(unsigned timeLimit);
  /// Ends the threads. The trees stay.
  void ResetThreads();
  /// Does the same, and the checker's filters no longer follow a guiding path.
  void Stop();
  /// From now on the checkers of threads that have ended are destroyed in the background, at the latest
  /// together with the solver.
  void ActiveDeportedDelete();
  /// Returns the way found so far, from the start over all targets reached, or null before the first of them.
  /// It belongs to the solver, but may be smoothed where it is.
  QORPolyPPPath* GetResultingPath() const { return _path.get(); }
  /// Tests that way again and mends where it just grazes an obstacle: such configurations move by 1e-5, such
  /// segments are halved. E_FAIL, and the way as it was, when that does not help.
  HRESULT RepairPath();
  DifficultyEvaluation GetDifficulty() const;
  /// Returns the problem of an assembly or a robot with the solver's settings, and an empty object for other
  /// checkers and without a problem. The name is for the files of the geometry. If the environment has
  /// QORPPSaveScenario, the first run on each problem writes this to a file whose name begins with its value.
  JUVSysJSONValue ToJson(std::string name) const;

  // Parameters take effect with the next run. Threads that are at work keep theirs, their number and their
  // clones of the checker until `ResetThreads` or the next target.
  void SetBidirectionalSolving(DirectionMode mode) { _settings.direction = mode; }
  DirectionMode GetBidirectionalSolving() const { return _settings.direction; }
  /// Sets the mode of `RunStep`; threads have a mode each, see `SetRRTThread`. Set it before the problem.
  void SetExtensionMethod(ExtensionMode mode) { _settings.extension = mode; }
  ExtensionMode GetExtensionMethod() const { return _settings.extension; }
  void SetSteeringMethod(Steering method) { _settings.steering = method; }
  Steering GetSteeringMethod() const { return _settings.steering; }
  /// Sets how far an extension goes at once. At first that is what the checker says.
  void SetSteeringDistance(double distance) { _settings.steeringDistance = distance; }
  double GetSteeringDistance() const { return _settings.steeringDistance; }
  void SetSteeringOperator(zul::SharedPtr<QORPolyPPSteeringOperator> steering);
  const zul::SharedPtr<QORPolyPPSteeringOperator>& GetSteeringOperator() const {
    return _settings.steeringOperator;
  }
  /// Sets how often the target itself is the sample when there is only one tree: every so many times.
  void SetRatioToTryTarget(int ratio) { _settings.ratioToTryTarget = ratio < 1 ? 1 : ratio; }
  int GetRatioToTryTarget() const { return _settings.ratioToTryTarget; }
  void SetShotsNumberPerStep(unsigned shots) { _shotsPerStep = shots; }
  unsigned GetShotsNumberPerStep() const { return _shotsPerStep; }
  /// Sets how many threads sample uniformly, each its own slab of the space, and how many by dynamic domain.
  /// There is always one at least, and 1024 of each kind at most. At first the variables RRTT and DDRRTT of
  /// the environment decide, and without them all cores but one work.
  void SetRRTThread(unsigned uniform, unsigned dynamicDomain);
  /// Sets the share of the dynamic domain threads for which hulls may stand for the obstacles.
  void SetDDRRTOnlyHullRatio(double ratio) { _hullOnlyRatio = ratio; }
  /// Changes nothing, since all runs use the same growers. Asking for anything else is answered by a message.
  void SetMonoCodeMode(bool mono);
  void SetRRTStarParameters(const PPRRTStarParameters_st& parameters) { _settings.star = parameters; }
  const PPRRTStarParameters_st& GetRRTStarParameters() const { return _settings.star; }

  /// Sets the callback of the solver, and also that of the checker.
  void SetCallBack(zul::SharedPtr<QORPolyPathPlanningSolverCallback> callback);
  void SetObserver(zul::SharedPtr<QORPolyPathPlanningObserver> observer) { _observer = std::move(observer); }
  QORPolyPPConfigurationChecker& GetChecker() const { return *_checker; }
  QORPolyPPConfigurationChecker& GetConfigurationChecker() const { return *_checker; }

  /// These return the trees of the current segment, and null before a problem and after its last target.
  const zul::SharedPtr<QORPolyPPRRT>& GetStartRRTSPtr() const { return _startTree; }
  const zul::SharedPtr<QORPolyPPRRT>& GetTargetRRTSPtr() const { return _targetTree; }
  const QORPolyPPRRT* GetStartRRT() const { return _startTree.get(); }
  const QORPolyPPRRT* GetTargetRRT() const { return _targetTree.get(); }

  /// Takes the next samples around this configuration, until one of them is reached, but 51 at most.
  void ManualExpandingHelper(QORPolyPPPositionPtr position);
  /// Extends a tree towards a configuration, from a node of it or from the nearest one of the tree whose turn
  /// it is. Gives what was reached; null when nothing was.
  QORPolyPPPositionPtr ManualyExpandTree(QORPolyPPPositionPtr position, QORPolyPPRRTNode* node = nullptr);
  /// Does the same; the number is not read.
  QORPolyPPPositionPtr ManualyExpandTree(QORPolyPPPositionPtr position, double, QORPolyPPRRTNode* node) {
    return ManualyExpandTree(std::move(position), node);
  }

  // These do nothing, since threads share their trees and draw their own seeds, and no contact space is
  // sampled.
  void ExchangeData() {}
  void Join() {}
  void ResetRNG(unsigned /*seed*/) {}
  template <class... Arguments>
  void GenerateMinimumsOverLocalContactSpace(const Arguments&...) {}
  template <class... Arguments>
  QORPolyPPPositionPtr GenerateConfigurationOverLocalContactSpace(const Arguments&...) {
    return {};
  }

 private:
  friend class QORPolyPPTreeGrower;
  friend class QORPolyPathPlanningSolver_RunMTExitCleaners;
  struct Settings {
    DirectionMode direction = OneTree;
    ExtensionMode extension = DynamicDomain;
    Steering steering = ByDistance;
    double steeringDistance = 0;
    double intermediateTolerance = 0;  ///< how near an intermediate position has to be passed
    int ratioToTryTarget = 20;
    zul::SharedPtr<QORPolyPPSteeringOperator> steeringOperator;
    PPRRTStarParameters_st star;
    zul::SharedPtr<QORPolyPathPlanningSolverCallback> callback;
  };

  static DifficultyEvaluation EvaluateDifficultyFromData(int level);
  void SetDefinition(zul::SharedPtr<QORPolyPPDefinition> definition);
  bool Fits(const QORPolyPPPositionPtr& position) const;
  HRESULT ChooseTarget();
  HRESULT InitRRTrees();
  zul::SharedPtr<QORPolyPPRRT> MakeTree(const QORPolyPPPositionPtr& root, bool fromTarget);
  void PreGrowTree(QORPolyPPRRT& tree, bool fromTarget);
  HRESULT RunOneStep();
  void SaveScenario(bool forSteps);

  void SetThreadCounts(unsigned uniform, unsigned dynamicDomain);
  HRESULT InitRRTThread();
  void LaunchWorkers();
  void HaltWorkers();
  void CleanThreads();

  HRESULT DeliverPath();
  void MakePath();
  HRESULT RepairConfiguration(QORPolyPPPositionPtr& configuration);
  HRESULT RepairSegment(QORPolyPPPath& path, const QORPolyPPPositionPtr& end);

  zul::SharedPtr<QORPolyPPConfigurationChecker> _checker;
  zul::SharedPtr<QORPolyPPDefinition> _definition;
  zul::SharedPtr<QORPolyPathPlanningObserver> _observer;
  Settings _settings;
  unsigned _shotsPerStep = 50;
  unsigned _uniformThreads = 1, _dynamicDomainThreads = 0;
  double _hullOnlyRatio = 0.5;

  std::mutex _clashOriginalMutex;  ///< lets one worker at a time look behind a hull
  std::atomic<int> _clashOriginalCount = 0;

  bool _isScenarioArmed = false;  ///< the problem has not been saved yet

  // These belong to the current segment.
  zul::SharedPtr<QORPolyPPRRT> _startTree, _targetTree;
  std::unique_ptr<QORPolyPPPath> _path;
  std::unique_ptr<QORPolyPPManualExpander> _expander;
  std::unique_ptr<QORPolyPPTreeGrower> _grower;  ///< for `RunStep`; null while there is nothing to run

  std::vector<std::unique_ptr<QORPolyPPRRTThreadTask>> _workers;  ///< made by the first `RunMT` of a segment
  std::unique_ptr<Poly::Planning::QORPolyPPRace> _race;           ///< null unless they are launched
  std::unique_ptr<QORPolyThreadPool> _pool;
  std::unique_ptr<QORPolyThreadPool> _deletePool;  ///< null: workers are deleted at once
  const std::chrono::steady_clock::time_point _created = std::chrono::steady_clock::now();
};
