/*
 * Searches for a collision-free placement near a start that clashes, testing candidates in
 * concentric bands of growing radius on several threads. ExtractFromPosition settles a start that
 * cannot be converted or is already free, caps the radius and hands the rest to a Search that
 * lives for one run. The Search goes outwards until a band gives a solution and then, if back and
 * forth is on, walks inwards while the next band still gives one. Within a band the tasks draw
 * from one shared sequence under a mutex and test outside it, each on its own checker.
 */
#include "QORPolyAssemblyPathExtractorMultiThread.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <exception>
#include <limits>
#include <mutex>
#include <optional>

#include "QORGetEnv.h"
#include "QORPolyConcentricIterator.h"
#include "QORPolyPPReport.h"
#include "QORPolyThreadPool.h"

using Extractor = QORPolyAssemblyPathExtractorMultiThread;
using PPChecker = QORPolyPPConfigurationChecker;

namespace {

// The environment text replaces the wanted count. Text that is no number gives 0 and 5000 becomes
// 1024. A result of 0 is allowed, since Search still makes one task for it.
int GetNbThreads(int wanted) {
  constexpr int Most = 1024;
  if (const char* text = QORGetEnv("PPExtractThread")) {
    QORPolyPPReport::Write("[PPExtractThread] ovveride number of thread ", wanted,
                           " due to  'set PPExtractThread=", text, "'\n");
    wanted = std::atoi(text);
  }
  return std::clamp(wanted, 0, Most);
}

}  // namespace

/// One run. Bands count from 0: band b lies between b and b + 1 steps from the start.
class Extractor::Search {
 public:
  // The total counts the radius range twice when a walk back may follow: from 0 to 1000 it is
  // 2000, and going outwards fills the first half. The member order matters, as _drawing and
  // _generator may refer to _freeMotion and _start is converted through _drawing.
  Search(const Extractor& owner, const QORMathTransformation& start, double maximumRadius)
      : _owner(owner),
        _problem(owner._problem),
        _step(std::max(owner._tolerance.GetResolution(), owner._smallStep)),
        _maximumRadius(maximumRadius),
        _total((maximumRadius - owner._minimumRadius) * (owner._backAndForth >= 2 ? 2 : 1)),
        _freeMotion(_problem.GetAxisForTranslations(), _problem.GetAxisForRotations(),
                    QORPolyPPTopologicalSpaceSO3::EulerZYX),
        _drawing(_problem.CastTo6D() ? _problem : _freeMotion),
        _generator(_problem.CastTo6D() ? _problem.GetRandomGenerator()
                                       : _freeMotion.GetBaseRandomGenerator()),
        _start(_drawing.Convert(start)),
        _iterator(3, 5, owner._randomMode == Pattern),
        _pool(GetNbThreads(owner._nbThreads)) {
    _freeMotion.ResetBaseRandomGenerator(17, 4);
    _freeMotion.SetMovingBox(_problem.GetMovingBox());
    // The iterator gets at least 1, while the walk back itself depends on the owner's setting
    // being 2 or more.
    _iterator.SetBackAndForth(std::max(owner._backAndForth, 1));
    const double cone[4] = {owner._coneDirection.x, owner._coneDirection.y, owner._coneDirection.z,
                            owner._coneAngle};
    if (owner._hasCone) _iterator.SetRestictedArea(cone);
    // Each task gets its own clone, so that the tests can run without a lock. A checker that
    // cannot be cloned adds no task, which leaves fewer tasks than threads.
    for (unsigned i = 0; i < std::max(1u, _pool.GetNbThreads()); ++i)
      if (const auto checker = _problem.GetChecker().Clone()) _tasks.emplace_back(*this, checker);
    // The problem's own checker serves one task alone, so two threads never test on it at once.
    if (_tasks.empty()) _tasks.emplace_back(*this, &_problem.GetChecker());
  }

  // Writes the result only when a solution exists; on E_FAIL the caller's value stays as it was.
  HRESULT Run(QORMathTransformation& result) {
    SetProgress(0);
    QORPolyPPPositionPtr best = GoOutwards();
    // GoOutwards returns before it reports the band that has the solution, so that report is made
    // here or by WalkBack.
    if (best && _owner._backAndForth >= 2)
      WalkBack(best);
    else if (best)
      Report(false, "");
    if (best) result = _problem.Convert(*best);
    SetProgress(_total);
    return best ? S_OK : E_FAIL;
  }

 private:
  /// With all that is needed to go on drawing right after it.
  struct Candidate {
    // Place in the order of drawing within the band, from 0. The lowest free one wins.
    int index;
    QORPolyPPPositionPtr configuration;
    // Copied after the draw but before the increment, so it still stands on this trial.
    QORPolyConcentricIterator iterator;
    QORPolyUniformRandomGenerator generator;
  };

  struct Task : QORPolyThreadPoolTask {
    Task(Search& owner, zul::SharedPtr<PPChecker> own) : search(owner), checker(std::move(own)) {}
    // Draws under the lock and tests outside it. A free candidate goes to Accept even if another
    // task has found one meanwhile, because its index may be lower.
    void Run() override {
      try {
        while (const std::optional<Candidate> candidate = search.DrawCandidate(goesOn))
          if (checker->TestConfiguration(*candidate->configuration, false) < PPChecker::Clash)
            search.Accept(*candidate);
      } catch (...) {
        // Kept for the calling thread, where RunBand throws it again. The other tasks carry on
        // with the band.
        exception = std::current_exception();
      }
    }
    Search& search;
    zul::SharedPtr<PPChecker> checker;
    bool goesOn = true;  ///< until the caller's progress refuses, which ends the task for this band
    std::exception_ptr exception;
  };

  /// Tells the progress, and returns false if the caller refuses to go on.
  bool SetProgress(double done) { return !_owner._progress || _owner._progress->SetProgress(done, _total); }

  // A negative sign marks the walk back in the band number alone: band 4 is told as -5, with a
  // radius of 5 steps. Without a direction the observers get four zeros.
  void Report(bool withDirection, const char* message, int sign = 1) const {
    const std::array<double, 4> direction =
        withDirection ? _iterator.getcurrentdir() : std::array<double, 4>();
    _owner.TellBackwards([&](auto& observer) {
      observer.ReportRadiusBand(sign * (_band + 1), direction.data(), (_band + 1) * _step,
                                _iterator.getanglemax(), _iterator.NTrialsForThisConcentricity(), _nbTrials,
                                0, message);
    });
  }

  QORPolyPPPositionPtr GoOutwards() {
    // The lower edge decides, so the last band may reach past the maximum: with a step of 3 and a
    // maximum of 10, band 3 from 9 to 12 is still tried.
    for (_band = 0; _band * _step < _maximumRadius; ++_band) {
      if (const QORPolyPPPositionPtr found = RunBand(true)) return found;
      const bool goesOn = SetProgress((_band + 1) * _step - _owner._minimumRadius);
      Report(false, "");
      if (!goesOn) break;
    }
    return {};
  }

  // Goes inwards one band at a time and stops at the first without a solution. After a find in
  // band 5, a find in band 4 and none in band 3, the one from band 4 stays in best.
  void WalkBack(QORPolyPPPositionPtr& best) {
    Report(true, " => FIRST SOLUTION ", -1);
    _owner.TellBackwards([&](auto& observer) { observer.FirstSolutionFound(_problem.Convert(*best), -1); });
    const int first = _band;
    for (bool isFound = true, goesOn = true; isFound && goesOn;) {
      --_band;
      const QORPolyPPPositionPtr nearer = RunBand(false);
      isFound = nearer != nullptr;
      if (isFound) best = nearer;
      // Continues in the second half of the total. With radii from 0 to 1000, a step of 10 and a
      // first solution in band 5, band 4 gives 1000 + 1.5 * 10 = 1015 of 2000.
      goesOn = SetProgress(_total / 2 + (first - _band + 0.5) * _step - _owner._minimumRadius);
      Report(isFound, isFound ? " ==> NEW SOLUTION FOUND Retour -" : " NO MORE SOLUTION FOUND Retour -", -1);
    }
  }

  QORPolyPPPositionPtr RunBand(bool outwards) {
    // Done for skipped bands too, so that the iterator keeps pace with _band. The trial count is
    // read second because it belongs to the band just entered.
    const int number = _iterator.NextConcentricityNumber(outwards),
              nbTrials = _iterator.NTrialsForThisConcentricity();
    // Loops over a copy, so that an observer may register or unregister during the call.
    for (const auto& observer : std::vector(_owner._observers))
      observer->BeginRadiusBand(number, _band * _step, (_band + 1) * _step, nbTrials);
    _nbTrials = std::min<long>(long{_nbTrials} + nbTrials, std::numeric_limits<int>::max());
    // Bands that begin below the minimum radius are passed over without a test: with a step of 3
    // and a minimum of 10, band 4 is the first tried. Band -1 ends a walk back that has reached
    // the start.
    if (_band < 0 || _band * _step < _owner._minimumRadius) return {};
    // The iterator restored from the winner still stands on the winning trial, so it has to move
    // on first.
    if (!outwards) _iterator.IncrementInCurrentConcentricity();
    _nbDrawn = 0;
    _hasTrials = true;
    _winner.reset();
    for (Task& task : _tasks) {
      task.goesOn = true;
      _pool.AddTask(task);
    }
    _pool.RunInParallel();
    _pool.WaitAll();
    // Thrown only after WaitAll, because running tasks still use this object.
    for (const Task& task : _tasks)
      if (task.exception) std::rethrow_exception(task.exception);
    if (!_winner) return {};
    // Forgets what was drawn after the winner, which depends on thread timing. If trial 7 wins
    // after ten draws, 8 and 9 are undone, and the next band starts from the same state whatever
    // the number of threads.
    _iterator = _winner->iterator;
    _generator = _winner->generator;
    _iterator.SetAlphaOld();
    return _winner->configuration;
  }

  /// Returns the next candidate, or none if the band is used up or has a solution, and for a task that does
  /// not go on.
  std::optional<Candidate> DrawCandidate(bool& goesOn) {
    constexpr int ProgressPeriod = 21;
    const std::lock_guard lock(_mutex);
    const QORPolyPPCartesianProduct& space = _start->GetSpace();
    const double lower = _band * _step, upper = (_band + 1) * _step, ratio = _owner._rotationMode;
    while (_hasTrials && !_winner && goesOn) {
      // The pattern places candidates by the upper radius alone, the random mode between both
      // edges.
      const QORPolyPPPositionPtr drawn =
          _owner._randomMode == Pattern ? space.GetPosition(*_start, upper, &_iterator, ratio)
                                        : space.GetRandomPosition(*_start, lower, upper, &_iterator, ratio);
      Candidate candidate{_nbDrawn++, drawn, _iterator, _generator};
      // False after the last trial of the band, whose candidate is still handed out below.
      _hasTrials = _iterator.IncrementInCurrentConcentricity();
      // Counted over the draws of all tasks and called under the lock, so two tasks never call it
      // together. A refusal stops this task after its present candidate; the others go on until
      // they are refused themselves.
      if (_nbDrawn % ProgressPeriod == 0) goesOn = SetProgress(lower + _step / 2 - _owner._minimumRadius);
      // Asks the copy, since _iterator has already moved to the next trial.
      if (!drawn || candidate.iterator.ConeFiltered()) continue;
      if (&_drawing != &_problem) candidate.configuration = _problem.Convert(_drawing.Convert(*drawn));
      return candidate;
    }
    return {};
  }

  void Accept(const Candidate& candidate) {
    const std::lock_guard lock(_mutex);
    // Drawing stops at the first accepted candidate, but lower indices may still be under test: 5
    // replaces 7, while 9 is dropped.
    if (!_winner || candidate.index < _winner->index) _winner = candidate;
  }

  const Extractor& _owner;
  QORPolyAssemblyPathPlanning& _problem;
  const double _step, _maximumRadius, _total;
  QORPolyAssemblyPathInterpolator _freeMotion;  ///< draws for problems with fewer than six degrees of freedom
  const QORPolyAssemblyPathInterpolator& _drawing;
  QORPolyUniformRandomGenerator& _generator;
  const QORPolyPPPositionPtr _start;
  int _band = 0, _nbTrials = 0;

  std::mutex _mutex;  ///< guards the generator and what follows while a band runs
  QORPolyConcentricIterator _iterator;
  int _nbDrawn = 0;
  bool _hasTrials = true;
  std::optional<Candidate> _winner;

  std::vector<Task> _tasks;
  // Declared after the tasks, so it is destroyed before them.
  QORPolyThreadPool _pool;
};

// A negative count asks for half of the hardware threads, so 16 give 8. The result may be 0 where
// the hardware count is 1 or unknown.
Extractor::QORPolyAssemblyPathExtractorMultiThread(QORPolyAssemblyPathPlanning& problem,
                                                   const QORTolerance& tolerance, int nbThreads)
    : QORIPolyAssemblyPathExtractor(true),
      _problem(problem),
      _tolerance(tolerance),
      _nbThreads(nbThreads < 0 ? static_cast<int>(std::thread::hardware_concurrency() / 2) : nbThreads) {
  _smallStep = std::max(tolerance.GetLengthEpsilon(), problem.GetChecker().GetInterpolationStep());
  _maximumRadius = 1000;
  _rotationMode = 0.5;
  _backAndForth = 10;
  _coneDirection = {1, 0, 0};
  _coneAngle = QORPI / 4;
}

HRESULT Extractor::SetSearchCone(const QORMathVector& direction, double angle) {
  _hasCone = true;
  return QORIPolyAssemblyPathExtractor::SetSearchCone(direction, std::abs(angle));
}

HRESULT Extractor::ResetSearchCone() {
  _hasCone = false;
  return S_OK;
}

void Extractor::RegisterObserver(QORPolyAssemblyPathExtractorObserver* observer) {
  if (observer && std::find(_observers.begin(), _observers.end(), observer) == _observers.end())
    _observers.emplace_back(observer);
}

/// Nothing needs to be tried beyond a free place outside the box of the scene.
void Extractor::CapMaximumRadius(const QORPolyPPPosition& configuration, const QORMathTransformation& start,
                                 double& radius) const {
  const auto getBox = [](const QORBVHTreeSet& set) {
    const auto tree = zul::SharedPtr<QORBVHTree>::Attach(set.GetTree());
    return tree && tree->GetRoot() ? QORMathBox(tree->GetRoot()->GetBox()) : QORMathBox();
  };
  const QORMathBox scene = getBox(_problem.GetScene()), moving = getBox(_problem.GetMovingObject());
  if (scene.IsEmpty() || moving.IsEmpty()) return;
  QORMathVector away = (scene.GetDiagonal() + moving.GetDiagonal()) / 2;
  const QORMathVector apart = moving.GetBoxCenter() - scene.GetBoxCenter();
  // Axis-aligned boxes are apart once their centres are as far from each other as the half
  // diagonals added together are long. If that length is 50 and the centres are already 20 apart,
  // the part moves 30 further the same way. Centres that coincide give no direction, so the
  // diagonal itself is used.
  if (apart.Norm() > _tolerance.GetResolution()) away = apart.Normalized() * (away.Norm() - apart.Norm());
  const QORPolyPPPositionPtr outside = _problem.Convert(QORMathTransformation(away) * start);
  // Stays negative if no distance is obtained, and the radius is then kept. A square of 2500
  // lowers a radius of 1000 to 50; the radius is never raised.
  double square = -1;
  if (outside && _problem.GetChecker().TestConfiguration(*outside, false) < PPChecker::Clash &&
      SUCCEEDED(_problem.GetDistance()->SquareDistance(configuration, *outside, square)) && square > 0)
    radius = std::min(radius, std::sqrt(square));
}

HRESULT Extractor::ExtractFromPosition(const QORMathTransformation& start, QORMathTransformation& result) {
  constexpr int Method = 3;
  for (const auto& observer : std::vector(_observers))
    observer->BeginExtraction(Method, _maxIterations, _smallStep, _minimumRadius, _maximumRadius, _randomMode,
                              _rotationMode, start, _problem.GetCenterOfMovingObject());
  // Each return below goes through here, so that observers told of the beginning are told of the
  // end as well, in reverse order.
  const auto end = [&](HRESULT code, bool startTested) {
    TellBackwards(
        [&](auto& observer) { observer.EndExtraction(code, result, code == S_FALSE ? 0 : -1, startTested); });
    return code;
  };
  const QORPolyPPPositionPtr configuration = _problem.GetSpace() ? _problem.Convert(start) : nullptr;
  if (!configuration || !configuration->IsFinite()) return end(E_FAIL, false);
  const PPChecker::CollisionType type = _problem.GetChecker().TestConfiguration(*configuration, false);
  if (type < PPChecker::Clash) {
    result = start;
    return end(S_FALSE, true);
  }
  // A local copy, so that the cap of one run does not shrink the setting for the next.
  double radius = _maximumRadius;
  CapMaximumRadius(*configuration, start, radius);
  const HRESULT code = Search(*this, start, radius).Run(result);
  return end(code, true);
}
