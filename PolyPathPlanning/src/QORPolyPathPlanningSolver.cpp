/*
 * Grows one tree from the start and one from the next target until they join, and strings the ways
 * found from target to target into one path. SetProblemDefinition prepares the first segment; then
 * RunStep grows the trees in the calling thread, or RunMT lets a pool of workers race on the same
 * two trees. Both pass the joint to DeliverPath, which answers S_FALSE while there is more to
 * search and S_OK after the last target. Workers refer to the trees and the definition, so Stop
 * has to come before either is replaced.
 */
#include "QORPolyPathPlanningSolver.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <optional>

#include "QORGetEnv.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPTreeGrower.h"
#include "QORPolyThreadPool.h"
#include "QORPolyUniformRandomGenerator.h"
#include "QORZULOutput.h"

double QORPolyPathPlanningSolver::QORPolyPPCostFunction::Cost(const QORPolyPPPosition& a,
                                                              const QORPolyPPPosition& b) const {
  return a.GetSpace().Distance(a, b, true);
}

/// What the threads of a run share: the first of them to succeed ends it.
struct QORPolyPathPlanningSolver::Race {
  // Guards the joint, the exception and the setting of `over`, which workers also read without it
  // between their steps.
  std::mutex mutex;
  std::condition_variable finished;
  std::atomic<bool> over = false;
  // Written once, before `over` is set, under the mutex.
  QORPolyPPTreeJoint joint;
  // Set if the race was ended by a failure; RunMT throws it again in the caller's thread.
  std::exception_ptr exception;
};

/// One thread's task: steps until the race is over.
class QORPolyPathPlanningSolver::Worker : public QORPolyThreadPoolTask {
 public:
  Worker(QORPolyPathPlanningSolver& solver, zul::SharedPtr<QORPolyPPConfigurationChecker> checker,
         unsigned seed)
      : _solver(solver),
        _generator(seed, 0),
        _space(solver._definition->GetConfigurationSpace()->Clone(_generator)),
        _checker(std::move(checker)),
        _grower(solver._startTree, solver._targetTree, *solver._definition, *_space, *_checker,
                *solver._expander) {}

  QORPolyPPTreeGrower& GetGrower() { return _grower; }
  QORPolyPPConfigurationChecker& GetChecker() { return *_checker; }

  // A thread leaves the loop with a joint, with an exception or because another one was first. No
  // exception may escape into the pool, so it is carried over to the caller.
  void Run() override {
    Race& race = *_solver._race;
    QORPolyPPTreeJoint joint;
    std::exception_ptr exception;
    try {
      while (!joint && !race.over) joint = _grower.Step();
    } catch (...) {
      exception = std::current_exception();
    }
    std::lock_guard lock(race.mutex);
    // Two threads can succeed at nearly the same time. The second finds the race over and drops
    // its result, so the joint is not overwritten while RunMT uses it.
    if (race.over) return;
    race.joint = joint;
    race.exception = exception;
    _solver.EndRace();
  }

 private:
  QORPolyPathPlanningSolver& _solver;
  // The order of these members matters: the space is cloned with the generator, and the grower is
  // given the space and the checker. They are initialized from top to bottom and destroyed in
  // reverse.
  QORPolyUniformRandomGenerator _generator;
  zul::SharedPtr<const QORPolyPPCartesianProduct> _space;  ///< the problem's, with its own random numbers
  zul::SharedPtr<QORPolyPPConfigurationChecker> _checker;
  QORPolyPPTreeGrower _grower;
};

namespace {

/// Ends the threads of all solvers before the process or the library goes away below them.
class RunningSolvers {
 public:
  static RunningSolvers& Get() {
    static RunningSolvers all;
    return all;
  }
  // Stop takes the solver off the list through Remove, which is what lets the loop end. Remove
  // locks the mutex, so it must not be held here.
  ~RunningSolvers() {
    while (!_solvers.empty()) _solvers.back()->Stop();
  }
  void Add(QORPolyPathPlanningSolver& solver) {
    std::lock_guard lock(_mutex);
    _solvers.push_back(&solver);
  }
  void Remove(QORPolyPathPlanningSolver& solver) {
    std::lock_guard lock(_mutex);
    std::erase(_solvers, &solver);
  }

 private:
  std::mutex _mutex;
  // Not owned. A solver is listed from the launch of its workers until they have been waited for.
  std::vector<QORPolyPathPlanningSolver*> _solvers;
};

// Merely reports: the problem is accepted all the same.
void ReportOutOfLimits(const QORPolyPPPosition& position, const char* which) {
  if (position.IsInsideLimits()) return;
  QORZULOutput::GetOut() << std::string("Invalid ") + which + " input out of limit!!!\n" + position.toJson() +
                                " is not in \n" + position.GetSpace().toDump();
}

/// Prints a path with the result of a test at each of its configurations, if the environment asks for it.
void PrintPath(const QORPolyPPPath& path, QORPolyPPConfigurationChecker& checker) {
  // Read once, at the first path, so later changes of the environment have no effect.
  static const bool isAsked = QORGetEnv("QORPPDebugPath") != nullptr;
  if (!isAsked) return;
  checker.SetFilterGuidingSegment(-1);
  std::string text = "QORPolyPathPlanningSolver::MakePath {\n";
  int index = 0;
  for (const auto& position : path) {
    const QORPolyPPConfigurationChecker::CollisionType type = checker.TestConfiguration(*position, false);
    text += "Config[" + std::to_string(index++) + "]=" + position->toJson() +
            "Status:" + std::to_string(type) + "\n";
  }
  QORZULOutput::GetOut() << text + "}\n";
}

}  // namespace

QORPolyPathPlanningSolver::QORPolyPathPlanningSolver(QORPolyPPConfigurationChecker& checker)
    : _checker(&checker),
      _expander(std::make_unique<QORPolyPPManualExpander>()),
      _race(std::make_unique<Race>()),
      _pool(std::make_unique<QORPolyThreadPool>(0)) {
  _settings.steeringDistance = _settings.intermediateTolerance = checker.GetSteeringDistance();
  unsigned uniform = std::max(0, QORGetEnvInteger("RRTT"));
  unsigned dynamicDomain = std::max(0, QORGetEnvInteger("DDRRTT"));
  if (uniform + dynamicDomain == 0) {  // one thread stays for the caller
    // Eight hardware threads leave seven, of which three use the dynamic domain and four are
    // uniform. If the hardware count is unknown, it is 0, and one uniform thread remains.
    const unsigned threads = std::max(2u, std::thread::hardware_concurrency()) - 1;
    dynamicDomain = threads / 2, uniform = threads - dynamicDomain;
  }
  SetRRTThread(uniform, dynamicDomain);
}

// Tasks in the pool still use the members of this solver, so they have to end before those go.
QORPolyPathPlanningSolver::~QORPolyPathPlanningSolver() { Stop(); }

void QORPolyPathPlanningSolver::SetRRTThread(unsigned uniform, unsigned dynamicDomain) {
  // Without any thread RunMT could not search, so two zeros give one uniform thread.
  _uniformThreads = uniform + dynamicDomain > 0 ? uniform : 1;
  _dynamicDomainThreads = dynamicDomain;
}

void QORPolyPathPlanningSolver::SetSteeringOperator(zul::SharedPtr<QORPolyPPSteeringOperator> steering) {
  if (steering) _settings.steering = ByOperator;
  _settings.steeringOperator = std::move(steering);
}

void QORPolyPathPlanningSolver::SetCallBack(zul::SharedPtr<QORPolyPathPlanningSolverCallback> callback) {
  _checker->SetConfigurationCallBack(callback);
  _settings.callback = std::move(callback);
}

HRESULT QORPolyPathPlanningSolver::SetProblemDefinition(zul::SharedPtr<QORPolyPPDefinition> definition) {
  // Reset stops the workers too, but by then the definition they refer to would have been
  // replaced.
  Stop();
  _definition = std::move(definition);
  if (const HRESULT result = Reset(); FAILED(result)) return result;
  ReportOutOfLimits(*_definition->GetStart(), "Start");
  ReportOutOfLimits(*_definition->GetTarget(), "Target");
  if (_observer) _observer->OnProblemDefinition(*_definition);
  return S_OK;
}

HRESULT QORPolyPathPlanningSolver::Reset() {
  Stop();
  _expander->SetPosition(nullptr);
  _grower.reset();
  _startTree = _targetTree = nullptr;
  // NextSegment takes an empty segment target as the sign that the problem is at its beginning.
  _segmentStart = _segmentTarget = nullptr;
  _path.reset();
  // After this failure there is no grower, so RunStep and RunMT fail as well until a usable
  // problem is set.
  if (!_definition || !_definition->GetStart() || !_definition->GetTarget() ||
      _definition->GetStart()->Dimension() == 0 ||
      _definition->GetStart()->Dimension() != _definition->GetTarget()->Dimension())
    return E_FAIL;
  _definition->ReStart();
  NextSegment();
  return S_OK;
}

/// S_FALSE with trees for the way to the next target, S_OK and no trees when there is none.
HRESULT QORPolyPathPlanningSolver::NextSegment() {
  Stop();
  _grower.reset();
  // With start A and targets B and C, the first call makes trees from A and B. The second keeps
  // the tree of B as start tree and makes one from C. The third finds no target and drops
  // everything.
  const QORPolyPPPositionPtr next = _definition->GetNextTarget();
  if (_segmentTarget && _settings.callback) _settings.callback->ReachedTarget(*_segmentTarget, !next);
  _segmentStart = _segmentTarget ? _segmentTarget : _definition->GetStart();
  _segmentTarget = next;
  // The tree that grew from the target reached is a good start on the way to the next one.
  _startTree = _targetTree ? _targetTree : next ? MakeTree(_segmentStart, false) : nullptr;
  if (!next) {
    _startTree = _targetTree = nullptr;
    return S_OK;
  }
  _targetTree = MakeTree(next, true);
  _definition->ResetGuidingPath();
  // This grower works in the caller's thread and uses the definition's own space and the solver's
  // own checker, where workers have clones.
  _grower = std::make_unique<QORPolyPPTreeGrower>(
      _startTree, _targetTree, *_definition, *_definition->GetConfigurationSpace(), *_checker, *_expander);
  return S_FALSE;
}

/// A tree with everything that the user's edges reach from its root.
zul::SharedPtr<QORPolyPPRRT> QORPolyPathPlanningSolver::MakeTree(const QORPolyPPPositionPtr& root,
                                                                 bool fromTarget) {
  const auto tell = [&](QORPolyPPPosition& configuration, QORPolyPPRRTNode* parent) {
    if (_settings.callback) _settings.callback->AddConfiguration(configuration, parent, false, fromTarget);
  };
  auto tree = zul::MakeShared<QORPolyPPRRT>((_settings.extension & AroundRandomNode) != 0);
  tree->Initialize(root);
  tell(*root, nullptr);
  // Edges are followed from nodes that were newly added, so the end of one edge can be the
  // beginning of the next.
  std::vector<QORPolyPPRRTNode*> open{tree->GetRoot()};
  while (!open.empty()) {
    QORPolyPPRRTNode* node = open.back();
    open.pop_back();
    for (const auto& end : _definition->GetUserEdgeFrom(*node->GetConfiguration())) {
      QORPolyPPRRTNode* added;
      // An end that the tree does not take is not followed further, and the callback does not hear
      // of it.
      if (tree->AddConfiguration(end, node, added) != S_OK) continue;
      tell(*end, node);
      open.push_back(added);
    }
  }
  return tree;
}

HRESULT QORPolyPathPlanningSolver::RunStep() {
  if (!_grower) return E_FAIL;
  if (_observer) _observer->OnRunStepBegin();
  HRESULT result = S_FALSE;
  // A finished segment with another target to come, or a path that the observer refused, also
  // gives S_FALSE, and the remaining shots go on from there.
  for (unsigned shot = 0; shot < _shotsPerStep && result == S_FALSE; ++shot) {
    // Repeated for each shot, because DeliverPath may have put a new grower in place.
    _grower->Configure(_settings);
    if (const QORPolyPPTreeJoint joint = _grower->Step()) result = DeliverPath(joint);
  }
  if (_observer) _observer->OnRunStepEnd(result);
  return result;
}

HRESULT QORPolyPathPlanningSolver::RunMT(unsigned timeLimit) {
  if (!_grower) return E_FAIL;
  // If an earlier call ran out of time, its race is still going on and this call just waits for it
  // again.
  if (!_launched) {
    if (const HRESULT result = MakeWorkers(); FAILED(result)) return result;
    LaunchWorkers();
  }
  // A limit of 0 starts the workers and returns at once.
  if (timeLimit == 0) return S_FALSE;
  {
    std::unique_lock lock(_race->mutex);
    // The limit is in milliseconds. Testing `over` covers a race that ended before the wait began,
    // and false awakenings.
    if (!_race->finished.wait_for(lock, std::chrono::milliseconds(timeLimit),
                                  [&] { return _race->over.load(); }))
      return S_FALSE;
  }
  // The lock has been released by now, which is necessary: the other workers need the mutex to
  // finish their tasks.
  _pool->WaitAll();
  _launched = false;
  RunningSolvers::Get().Remove(*this);
  // The exchange empties the slot, so that the next race does not find this exception again.
  if (_race->exception) std::rethrow_exception(std::exchange(_race->exception, nullptr));
  return DeliverPath(_race->joint);
}

HRESULT QORPolyPathPlanningSolver::MakeWorkers() {
  // Workers are kept when the observer refuses a path and the same segment is searched further.
  // Stop discards them.
  if (!_workers.empty()) return S_OK;
  const unsigned count = _uniformThreads + _dynamicDomainThreads;
  // Three dynamic domain threads and a ratio of 0.5 give 1.5, which is rounded to 2.
  const unsigned hullsOnly = std::lround(_dynamicDomainThreads * _hullOnlyRatio);
  // Each uniform thread samples a slab of the coordinate on which start and target differ most.
  const QORPolyPPPosition &start = *_segmentStart, &target = *_segmentTarget;
  // If several coordinates differ equally, the first of them is taken.
  unsigned split = 0;
  for (unsigned i = 1; i < start.Dimension(); ++i)
    if (std::abs(target[i] - start[i]) > std::abs(target[split] - start[split])) split = i;
  double low = 0, high = 0;
  const QORPolyPPCartesianProduct& space = *_definition->GetConfigurationSpace();
  // This call counts coordinates from 1, but positions are indexed from 0.
  space.GetSpaceLimits(split + 1, low, high);
  const unsigned seed = space.GetListOfTopoSpaces().front()->DrawSeed();

  // The first workers are those of the dynamic domain, the uniform ones follow. LaunchWorkers
  // relies on the same order.
  for (unsigned i = 0; i < count; ++i) {
    auto checker = _checker->Clone();
    // If the checker cannot be cloned any further, the workers made so far have to do. Having none
    // at all is a failure.
    if (!checker) break;
    const bool dynamicDomain = i < _dynamicDomainThreads;
    checker->SetWorker(i, dynamicDomain && i < hullsOnly);
    auto worker = std::make_unique<Worker>(*this, std::move(checker), seed + i);
    if (!dynamicDomain) {
      // With limits 0 and 12, three dynamic domain threads and four uniform ones, worker 5 gets
      // slab 2, from 6 to 9.
      const unsigned slab = i - _dynamicDomainThreads;
      const double width = (high - low) / _uniformThreads;
      worker->GetGrower().SampleSlab(split, low + slab * width, low + (slab + 1) * width);
    }
    _workers.push_back(std::move(worker));
  }
  return _workers.empty() ? E_FAIL : S_OK;
}

void QORPolyPathPlanningSolver::LaunchWorkers() {
  if (_pool->GetNbThreads() != _workers.size()) _pool->Restart(_workers.size());
  // No task runs yet, so the race can be reset without its mutex.
  _race->over = false;
  _race->joint = {};
  for (size_t i = 0; i < _workers.size(); ++i) {
    Settings settings = _settings;
    // In a race the kind of thread decides about the extension, and the user's choice is
    // overridden in this copy of the settings.
    settings.extension = i < _dynamicDomainThreads ? DynamicDomain : Uniform;
    _workers[i]->GetGrower().Configure(settings);
    // EndRace interrupted the checkers of all workers. Unless that is taken back, the tests of a
    // reused worker would stop at once.
    _workers[i]->GetChecker().InterruptSegmentTest(false);
    _pool->AddTask(*_workers[i]);
  }
  RunningSolvers::Get().Add(*this);
  _launched = true;
  _pool->RunInParallel();
}

/// Under the race's mutex. Segment tests that still run stop at their next configuration.
void QORPolyPathPlanningSolver::EndRace() {
  // Set before the interruption, so that a worker whose test is cut short finds the race over and
  // takes no further step.
  _race->over = true;
  for (const auto& worker : _workers) worker->GetChecker().InterruptSegmentTest(true);
  _race->finished.notify_all();
}

void QORPolyPathPlanningSolver::Stop() {
  if (_launched) {
    {
      // Held just for ending the race. Workers lock the same mutex at their end, so waiting for
      // them with it would never return.
      std::lock_guard lock(_race->mutex);
      EndRace();
    }
    _pool->WaitAll();
    _launched = false;
    RunningSolvers::Get().Remove(*this);
  }
  // Also done when nothing runs, since idle workers still refer to the trees of the segment.
  _workers.clear();
}

HRESULT QORPolyPathPlanningSolver::DeliverPath(const QORPolyPPTreeJoint& joint) {
  if (!_path) _path = std::make_unique<QORPolyPPPath>();
  // The path can be cut back to this size if the observer refuses the new segment.
  const int before = _path->Size();
  AppendSegment(joint);
  PrintPath(*_path, *_checker);
  if (_observer) {
    QORPolyPPPath segment;
    // Positions are counted from 1. If the path grew from 4 to 7, the observer gets 4 to 7, since
    // the last position of the segment before is where this one starts.
    for (int i = std::max(before, 1); i <= _path->Size(); ++i) segment.Append((*_path)[i]);
    if (!_observer->OnPathFound(segment, _startTree, _targetTree)) {
      while (_path->Size() > before) _path->Remove(_path->Size());
      // So that the search does not find the same way again.
      _startTree->RemoveNode(*joint.fromStart);
      // There is no such node if the start tree made the whole way by itself.
      if (joint.fromTarget) _targetTree->RemoveNode(*joint.fromTarget);
      return S_FALSE;
    }
  }
  return NextSegment();
}

void QORPolyPathPlanningSolver::AppendSegment(const QORPolyPPTreeJoint& joint) {
  // Parents lead from the joint back to the root, so these positions are collected first and
  // appended in reverse.
  std::vector<QORPolyPPPositionPtr> fromStart;
  for (const QORPolyPPRRTNode* node = joint.fromStart; node; node = node->GetParent())
    fromStart.push_back(node->GetConfiguration());
  if (_path->Size() > 0) fromStart.pop_back();  // the target of the segment before
  for (auto position = fromStart.rbegin(); position != fromStart.rend(); ++position) _path->Append(*position);
  if (!joint.fromTarget) return;
  // The joint is already in the path from the start's side, so this begins at its parent. Chains
  // S, A, J and J, B, T become S, A, J, B, T; parents lead to the target, so no reversal is
  // needed.
  for (const QORPolyPPRRTNode* node = joint.fromTarget->GetParent(); node; node = node->GetParent())
    _path->Append(node->GetConfiguration());
}

QORPolyPathPlanningSolver::DifficultyEvaluation QORPolyPathPlanningSolver::GetDifficulty() const {
  if (!_grower) return NotEvaluated;
  int level = _grower->GetDifficulty();
  if (!_workers.empty()) {
    // With workers, their mean counts instead of the caller's grower. Levels 6, 7 and 9 add up to
    // 22, which gives 7 by integer division and so Medium.
    level = 0;
    for (const auto& worker : _workers) level += worker->GetGrower().GetDifficulty();
    level /= static_cast<int>(_workers.size());
  }
  constexpr DifficultyEvaluation Evaluations[] = {NotEvaluated, VeryEasy, VeryEasy, Easy, Easy,    Easy,
                                                  Easy,         Medium,   Medium,   Hard, VeryHard};
  // The table has eleven entries, so levels have to lie between 0 and 10.
  return Evaluations[level];
}

void QORPolyPathPlanningSolver::ManualExpandingHelper(QORPolyPPPositionPtr position) {
  // The expander is shared by the caller's grower and those of the workers. Reset withdraws the
  // position.
  if (_grower) _expander->SetPosition(std::move(position));
}

QORPolyPPPositionPtr QORPolyPathPlanningSolver::ManualyExpandTree(QORPolyPPPositionPtr position,
                                                                  QORPolyPPRRTNode* node) {
  // Without a prepared segment there are no trees to extend, and the result is null.
  if (!_grower) return {};
  _grower->Configure(_settings);
  return _grower->ExtendTowards(std::move(position), node);
}
