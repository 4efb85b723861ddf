// Set-up, the trees of a segment, and runs on the caller's thread. Threads and paths have files of their own.
#include "QORPolyPathPlanningSolver.h"

#include <algorithm>
#include <cstdlib>

#include "QORGetEnv.h"
#include "QORPolyPPRRTThreadTask.h"
#include "QORPolyPPReport.h"

using QORPolyPPReport::Write;

namespace {

// Read once when the program loads. A value that begins with 0 is reported by one solver and then
// replaced by null, so solvers made later stay silent. It is atomic because solvers may be made on
// several threads.
std::atomic<const char*> rewriteSwitch = QORGetEnv("QJ4Rewrite");

void ReportRewriteSwitch() {
  const char* const value = rewriteSwitch;
  if (!value) return;
  Write("[info] QORPolyPathPlanningSolver() : QJ4Rewrite environemnt var detected with value '", value,
        "'\n");
  if (value[0] != '0') return;
  Write("[info] QJ4Rewrite=0 => disable QJ4rewrite (to enable it must be !=0)\n");
  rewriteSwitch = nullptr;
}

/// Returns what the environment says now; `QORGetEnv` would keep its first answer.
unsigned GetThreadCount(const char* variable) {
  const char* const text = std::getenv(variable);
  // Text that is no number gives 0, and negative numbers are raised to 0. The upper limit of 2^30
  // keeps the sum of two counts at 2^31 or less, so it cannot wrap round to 0 in the constructor.
  return text ? std::clamp<long>(std::strtol(text, nullptr, 10), 0, 1 << 30) : 0;
}

void ReportOutOfLimits(const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& position,
                       const char* which) {
  // This is a report and no check: the position is used even if it is out of limits.
  if (space.IsInsideLimits(position)) return;
  Write("Invalid ", which, " input out of limit!!!\n", position.toJson(), " is not in \n");
  std::vector<double> low, high;
  space.GetSpaceLimits(low, high);
  for (size_t i = 0; i < low.size(); ++i) Write("DofLimit[", i, "]=[", low[i], ",", high[i], "]\n");
}

}  // namespace

double QORPolyPathPlanningSolver::QORPolyPPCostFunction::Cost(const QORPolyPPPosition& a,
                                                              const QORPolyPPPosition& b) {
  return a.GetSpace().Distance(a, b, true);
}

QORPolyPathPlanningSolver::QORPolyPathPlanningSolver(QORPolyPPConfigurationChecker& checker)
    : _checker(&checker),
      _expander(std::make_unique<QORPolyPPManualExpander>(50)),
      _pool(std::make_unique<QORPolyThreadPool>(0)) {
  _settings.steeringDistance = _settings.intermediateTolerance = checker.GetSteeringDistance();
  unsigned uniform = GetThreadCount("RRTT"), dynamicDomain = GetThreadCount("DDRRTT");
  if (uniform + dynamicDomain == 0) {  // one thread stays for the caller
    // With 8 hardware threads, 7 are shared out as 3 for the dynamic domain and 4 uniform. If the
    // number is unknown, it comes as 0, both counts become 0, and `SetThreadCounts` raises the
    // uniform one to 1.
    const unsigned threads = std::max(1u, std::thread::hardware_concurrency()) - 1;
    dynamicDomain = threads / 2, uniform = threads - dynamicDomain;
  }
  SetThreadCounts(uniform, dynamicDomain);
  Write("[QORPolyPathPlanningSolver]Default Thread numbers DDRRTT=", _dynamicDomainThreads,
        " RRT=", _uniformThreads, "\n");
  ReportRewriteSwitch();
}

QORPolyPathPlanningSolver::~QORPolyPathPlanningSolver() {
  // The threads go first, since their growers work on the definition, the trees and the expander.
  // The definition is let go last, which also makes its target definition forget this solver.
  QORPolyPPReport::Timed("QORPolyPathPlanningSolverDelete", [&] { ResetThreads(); });
  _checker->SetFilterGuidingSegment(-1);
  QORPolyPPReport::Timed("CleanTreeBuilders", [&] { _grower.reset(); });
  if (_deletePool) {
    Write("[~QORPolyPathPlanningSolver ]Waiting the cleaning of some thread!\n");
    QORPolyPPReport::Timed("_DeportedDelete", [&] { _deletePool->WaitAll(); });
  }
  _checker->DestroyObservers();
  SetDefinition(nullptr);
}

void QORPolyPathPlanningSolver::SetThreadCounts(unsigned uniform, unsigned dynamicDomain) {
  constexpr unsigned Most = 1024;
  _dynamicDomainThreads = std::min(dynamicDomain, Most);
  // Keeps at least one thread in all: counts of 0 and 0 become 1 and 0, while 0 uniform threads
  // beside 3 others are left as they are.
  _uniformThreads = std::clamp(uniform, dynamicDomain == 0 ? 1u : 0u, Most);
}

void QORPolyPathPlanningSolver::SetRRTThread(unsigned uniform, unsigned dynamicDomain) {
  SetThreadCounts(uniform, dynamicDomain);
  Write("[QORPolyPathPlanningSolver]SetRRTThread=> numbers DDRRTT=", _dynamicDomainThreads,
        " RRT=", _uniformThreads, "\n");
}

void QORPolyPathPlanningSolver::SetMonoCodeMode(bool mono) {
  if (!mono) Write("[info] SetMonoCodeMode(false) is no mode valide  \n");
}

void QORPolyPathPlanningSolver::SetSteeringOperator(zul::SharedPtr<QORPolyPPSteeringOperator> steering) {
  if (steering) _settings.steering = ByOperator;
  _settings.steeringOperator = std::move(steering);
}

void QORPolyPathPlanningSolver::SetCallBack(zul::SharedPtr<QORPolyPathPlanningSolverCallback> callback) {
  // The solver's own checker is told at once. The checkers of the thread tasks get the callback
  // from the settings in `Prepare`.
  _checker->SetConfigurationCallBack(callback);
  _settings.callback = std::move(callback);
}

/// A target definition may outlive the solver, so it knows it only while its problem is the solver's.
void QORPolyPathPlanningSolver::SetDefinition(zul::SharedPtr<QORPolyPPDefinition> definition) {
  // If another solver has taken over the target definition in the meantime, its entry is left
  // alone.
  if (_definition && _definition->GetTargetDefinition() &&
      _definition->GetTargetDefinition()->GetSolver() == this)
    _definition->GetTargetDefinition()->SetSolver(nullptr);
  _definition = std::move(definition);
  if (_definition && _definition->GetTargetDefinition()) _definition->GetTargetDefinition()->SetSolver(this);
}

HRESULT QORPolyPathPlanningSolver::SetProblemDefinition(zul::SharedPtr<QORPolyPPDefinition> definition) {
  // Threads may still be working on the old definition, so they have to stop before it is
  // exchanged.
  Stop();
  SetDefinition(std::move(definition));
  // If this fails, the new definition stays in place but there are no trees, and the observer is
  // not told. After success the start and the target are there, which the reports below rely on.
  if (const HRESULT result = Reset(); FAILED(result)) return result;
  ReportOutOfLimits(_definition->GetStart()->GetSpace(), *_definition->GetStart(), "Start");
  ReportOutOfLimits(_definition->GetStart()->GetSpace(), *_definition->GetTarget(), "Target");
  if (_observer) _observer->OnProblemDefinition(_definition.get());
  return S_OK;
}

HRESULT QORPolyPathPlanningSolver::SetProblemDefinition(QORPolyPPDefinition* definition) {
  if (definition == _definition.get()) return SetProblemDefinition(_definition);  // is the solver's already
  return SetProblemDefinition(zul::SharedPtr<QORPolyPPDefinition>::Attach(definition));
}

/// Returns true if the problem's trees can take the configuration.
bool QORPolyPathPlanningSolver::Fits(const QORPolyPPPositionPtr& position) const {
  return position && position->Dimension() > 0 &&
         position->Dimension() == _definition->GetStart()->Dimension() && position->IsFinite();
}

HRESULT QORPolyPathPlanningSolver::Reset() {
  Stop();
  _expander->Reset();
  _grower.reset();
  // A target tree left here would be taken by `InitRRTrees` for one that has been reached, and the
  // search would begin from it instead of the start.
  _startTree = _targetTree = nullptr;
  _path.reset();
  // From here on a failure leaves the solver without a grower, and `RunStep` answers E_FAIL.
  if (!_definition || !Fits(_definition->GetStart()) || FAILED(ChooseTarget())) return E_FAIL;
  _definition->ReStart();
  _isScenarioArmed = true;
  const HRESULT result = InitRRTrees();
  // `InitRRTrees` answers S_FALSE when there is something to search. For the caller of `Reset`
  // that is plain success.
  return FAILED(result) ? result : S_OK;
}

/// Makes the problem aim at what its target definition offers: at the first free configuration if there are
/// several. Of a single one the caller knows that it can be reached.
HRESULT QORPolyPathPlanningSolver::ChooseTarget() {
  if (!_definition->GetTargetDefinition()) return E_FAIL;
  const auto targets = _definition->GetTargetDefinition()->GetValidTargetFrom(*_definition->GetStart());
  // Targets are tried in the order offered, and the checker is not asked about those behind the
  // chosen one. A single target is not tested for clashes, but has to fit as well.
  const auto chosen = std::ranges::find_if(targets, [&](const QORPolyPPPositionPtr& target) {
    return Fits(target) && (targets.size() == 1 || _checker->TestConfiguration(*target, false) <
                                                       QORPolyPPConfigurationChecker::Clash);
  });
  if (chosen == targets.end()) return E_FAIL;
  _definition->SetTarget(*chosen);
  return S_OK;
}

/// Makes the trees for the way to the next target and returns S_FALSE. Without a next target there are no
/// trees, and the answer is S_OK.
HRESULT QORPolyPathPlanningSolver::InitRRTrees() {
  Stop();
  _grower.reset();
  // Each call moves the definition one target on. With one intermediate target T, the first call
  // makes trees for start to T, the second for T to the final target, and the third finds no next
  // target and returns S_OK.
  const QORPolyPPPositionPtr next = _definition->GetNextTarget();
  // The tree that grew from the target reached is a good start on the way to the next one.
  const zul::SharedPtr<QORPolyPPRRT> reached = std::move(_targetTree);
  _startTree = nullptr;
  // Right after `Reset` there is no tree of a reached target, so nothing is reported. The second
  // argument is true once the final target has been reached.
  if (reached && _settings.callback)
    _settings.callback->ReachedTarget(reached->GetRoot()->GetConfiguration().get(), !next);
  if (!next) return S_OK;
  if (!Fits(next)) return E_FAIL;
  // The old target tree has its root at the target just reached, which is where the next stretch
  // begins.
  _startTree = reached ? reached : MakeTree(_definition->GetStart(), false);
  _targetTree = MakeTree(next, true);
  // Guides are followed from the first one again on each stretch.
  _definition->ResetGuidintPath();
  _grower = std::make_unique<QORPolyPPTreeGrower>(_startTree, _targetTree, *_definition,
                                                  _definition->GetStart()->GetSpace(), *_checker, *_expander);
  _grower->GoStraightFirst();
  return S_FALSE;
}

zul::SharedPtr<QORPolyPPRRT> QORPolyPathPlanningSolver::MakeTree(const QORPolyPPPositionPtr& root,
                                                                 bool fromTarget) {
  const auto tree = QORPolyPPRRT::Create((_settings.extension & AroundRandomNode) != 0);
  tree->Initialize(root);
  // The root is reported before the tree grows, so the callback hears of a parent before its
  // children.
  if (_settings.callback) _settings.callback->AddConfiguration(root.get(), nullptr, 0, fromTarget);
  PreGrowTree(*tree, fromTarget);
  return tree;
}

/// Adds everything that the user's edges reach from the root, depth first.
void QORPolyPathPlanningSolver::PreGrowTree(QORPolyPPRRT& tree, bool fromTarget) {
  std::vector<std::pair<QORPolyPPRRTNode*, QORPolyPPPositionPtr>> edges;
  const auto addEdgesFrom = [&](QORPolyPPRRTNode* node) {
    const auto ends = _definition->GetUserEdgeFrom(node->GetConfiguration());
    // Pushed in reverse, so that the edge the definition names first is the first to leave the
    // stack.
    for (auto end = ends.rbegin(); end != ends.rend(); ++end) edges.push_back({node, *end});
  };
  addEdgesFrom(tree.GetRoot());
  while (!edges.empty()) {
    // This is a copy, because `pop_back` destroys the element.
    const auto [parent, end] = edges.back();
    edges.pop_back();
    QORPolyPPRRTNode* added;
    // User edges are followed both ways, so each added node also leads back to its parent. The
    // walk ends only if `AddConfiguration` answers something other than S_OK for a configuration
    // that the tree already has.
    if (tree.AddConfiguration(end, parent, &added) != S_OK) continue;
    if (_settings.callback) _settings.callback->AddConfiguration(end.get(), parent, 0, fromTarget);
    addEdgesFrom(added);
  }
}

HRESULT QORPolyPathPlanningSolver::RunStep() {
  SaveScenario(true);
  if (!_grower) return E_FAIL;
  if (_observer) _observer->OnRunStepBegin();
  HRESULT result = S_FALSE;
  // Goes on while the answer is S_FALSE, up to the number of shots. A found path or a failure ends
  // the step early.
  for (unsigned shot = 0; shot < _shotsPerStep && result == S_FALSE; ++shot) result = RunOneStep();
  if (_observer) _observer->OnRunStepEnd(result);
  return result;
}

HRESULT QORPolyPathPlanningSolver::RunOneStep() {
  if (!_grower) return E_FAIL;  // an observer may have taken the problem away
  // Done before each shot, so that settings changed since the last one take effect.
  _grower->Configure(_settings);
  if (const HRESULT result = _grower->Step(); result != S_OK) return result;
  HaltWorkers();  // of an earlier `RunMT`: the trees have to hold still now
  _grower->SetTreeTargets();
  return DeliverPath();
}

// The level is used as an index unchecked and has to lie between 0 and 10. Level 0 means not
// evaluated; 1 and 2 are very easy, 3 to 6 easy, 7 and 8 medium, 9 hard and 10 very hard.
auto QORPolyPathPlanningSolver::EvaluateDifficultyFromData(int level) -> DifficultyEvaluation {
  constexpr DifficultyEvaluation Evaluations[] = {NotEvaluated, VeryEasy, VeryEasy, Easy, Easy,    Easy,
                                                  Easy,         Medium,   Medium,   Hard, VeryHard};
  return Evaluations[level];
}

auto QORPolyPathPlanningSolver::GetDifficulty() const -> DifficultyEvaluation {
  if (_workers.empty()) return EvaluateDifficultyFromData(_grower ? _grower->GetDifficulty() : 0);
  int sum = 0;
  for (const auto& worker : _workers) sum += worker->GetGrower().GetDifficulty();
  // The mean is rounded down: levels 9 and 10 add up to 19, which gives 9 and so `Hard`.
  return EvaluateDifficultyFromData(sum / static_cast<int>(_workers.size()));
}

void QORPolyPathPlanningSolver::ManualExpandingHelper(QORPolyPPPositionPtr position) {
  // `Fits` reads the definition, which is there whenever there is a grower, so the grower is
  // tested first. A position that does not fit is passed on as null.
  if (_grower) _expander->SetPosition(Fits(position) ? std::move(position) : nullptr);
}

QORPolyPPPositionPtr QORPolyPathPlanningSolver::ManualyExpandTree(QORPolyPPPositionPtr position,
                                                                  QORPolyPPRRTNode* node) {
  if (!_grower || !Fits(position)) return {};
  // The grower may still have the settings of an earlier step, so it gets the current ones before
  // it extends the tree.
  _grower->Configure(_settings);
  return _grower->ExtendTowards(std::move(position), node);
}
