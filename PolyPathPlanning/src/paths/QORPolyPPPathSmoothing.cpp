#include "QORPolyPPPathSmoothing.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPParallelSegmentTester.h"
#include "QORPolyPPReport.h"

// Letters: B is the position worked on, A the one before and C the one after it.

using QORPolyPPReport::Write;

namespace {

double Distance(const QORPolyPPPosition& a, const QORPolyPPPosition& b) {
  return a.GetSpace().Distance(a, b, true);
}

QORPolyPPPositionPtr Between(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double t) {
  return a.GetSpace().Interpolate(a, b, t);
}

/// Returns true if the way from A to C over other positions is no longer than over B. A problem's own
/// distance, and ways bent by limits, do not see to that by themselves.
bool IsNoDetour(const QORPolyPPPosition& a, const QORPolyPPPosition& b, const QORPolyPPPosition& c,
                std::initializer_list<const QORPolyPPPosition*> others) {
  constexpr double Rounding = 1 + 1e-14;  // or positions on a straight line might stay
  double length = 0;
  const QORPolyPPPosition* last = &a;
  for (const QORPolyPPPosition* next : others) length += Distance(*last, *next), last = next;
  return length + Distance(*last, c) <= (Distance(a, b) + Distance(b, c)) * Rounding;
}

/// Does a stage of the work and tells how long it took.
template <class Stage>
auto Timed(const char* name, Stage stage) {
  decltype(stage()) result{};
  Write("[Perfo:", name, "] took ", QORPolyPPReport::Seconds([&] { result = stage(); }), " s\n");
  return result;
}

}  // namespace

QORPolyPPPathSmoothing::QORPolyPPPathSmoothing(Checker& checker)
    : _checker(checker),
      _LimitSmallSegment(2 * checker.GetInterpolationStep()),
      _LimitSmallStep(0.05 * _LimitSmallSegment) {}

QORPolyPPPathSmoothing::~QORPolyPPPathSmoothing() = default;

HRESULT QORPolyPPPathSmoothing::ActivateMultiThreading(int nbThreads) {
  auto tester = std::make_unique<QORPolyPPParallelSegmentTester>(_checker, nbThreads);
  if (tester->GetNbThreads() == 0) return S_FALSE;
  _tester = std::move(tester);
  return S_OK;
}

HRESULT QORPolyPPPathSmoothing::CheckPathViability() const {
  const auto fits = [&](const QORPolyPPPositionPtr& position) {
    return position->Dimension() == (*_path)[1]->Dimension() && position->IsFinite();
  };
  return std::all_of(_path->begin(), _path->end(), fits) ? S_OK : S_FALSE;
}

HRESULT QORPolyPPPathSmoothing::SetPath(QORPolyPPPath& path) {
  if (_path == &path && IsReady()) return S_FALSE;
  _path = &path;
  _isViable = CheckPathViability() == S_OK;
  _flags.assign(path.Size(), MayAll);
  if (!_flags.empty()) _flags.front() = _flags.back() = 0;
  Restart();
  return _isViable ? S_OK : S_FALSE;
}

void QORPolyPPPathSmoothing::Restart() {
  _pass = Prune, _CurrentIndex = 2, _percentDone = 0, _inputsAreNew = true;
}

unsigned QORPolyPPPathSmoothing::GetPercentDone() const {
  return !_path ? 0 : _path->Size() <= 2 ? 100 : _percentDone;
}

void QORPolyPPPathSmoothing::TellInputs() {
  if (_observer && _inputsAreNew) _observer->OnCurInputs(*_path);
  _inputsAreNew = false;
}

void QORPolyPPPathSmoothing::TellProgress(unsigned percent) const {
  if (_observer) _observer->OnProgress(*_path, percent);
}

// Runs

HRESULT QORPolyPPPathSmoothing::RunSmoothing(QORPolyPPPath& path) {
  Write("RunSmoothing::Start _CurrentIndex=", _CurrentIndex, " CurrentSize=", path.Size(), "\n");
  _path = nullptr;  // it may be another one by now, at the same place and of the same size
  SetPath(path);
  HRESULT result = E_FAIL;
  const double seconds = QORPolyPPReport::Seconds([&] { result = RunSmoothing(); });
  Write("RunSmoothing::End ", seconds, " s, CurrentSize=", path.Size(), "\n");
  return result;
}

HRESULT QORPolyPPPathSmoothing::RunSmoothing() {
  if (!IsReady()) return E_FAIL;
  Restart();
  TellInputs();
  HRESULT result = Timed("PathPruning", [&] { return PathPruning(); });
  if (SUCCEEDED(result)) result = Timed("TriangleCorner", [&] { return RunPass(); });
  if (SUCCEEDED(result)) result = Timed("Retracting", [&] { return RunPass(); });
  if (SUCCEEDED(result)) result = Timed("PathPruning2", [&] { return PathPruning(); });
  TellProgress(QORPolyPathSmoothingObserver::RunEnded);
  return result;
}

HRESULT QORPolyPPPathSmoothing::RunSmoothingStep() {
  if (!IsReady()) return E_FAIL;
  if (_pass == Finished) Restart();
  TellInputs();
  HRESULT result = S_FALSE;
  const unsigned before = GetPercentDone();
  while (SUCCEEDED(result) && _pass != Finished && GetPercentDone() <= before) result = Advance();
  TellProgress(GetPercentDone());
  return result;
}

HRESULT QORPolyPPPathSmoothing::RunRemoveOnlyStep(QORPolyPPPath* path) {
  if (path) SetPath(*path);
  if (!IsReady()) return E_FAIL;
  Write("RunRemoveOnlyStep::Start _CurrentIndex=", _CurrentIndex, " CurrentSize=", _path->Size(), "\n");
  if (_pass != Prune) Restart();
  TellInputs();
  HRESULT result = E_FAIL;
  const double seconds = QORPolyPPReport::Seconds([&] { result = RunPass(); });
  TellProgress(GetPercentDone());
  Write("RunRemoveOnlyStep::End ", seconds, " s, CurrentSize=", _path->Size(), "\n");
  return result;
}

/// Does the rest of the current pass.
HRESULT QORPolyPPPathSmoothing::RunPass() {
  for (const Pass pass = _pass; _pass == pass;)
    if (FAILED(Advance())) return E_FAIL;
  return S_OK;
}

/// Does a pass that only prunes, without a word to the observer.
HRESULT QORPolyPPPathSmoothing::PathPruning() {
  for (const Pass pass = _pass; _pass == pass; GoToNextPosition())
    if (FAILED(local_PathPruning(_CurrentIndex))) return E_FAIL;
  return S_OK;
}

/// Works on one position.
HRESULT QORPolyPPPathSmoothing::Advance() {
  const int i = _CurrentIndex;
  HRESULT result = Timed("local_PathPruning", [&] { return local_PathPruning(i); });
  if (SUCCEEDED(result) && _pass == PruneAndCut)
    result = Timed("local_CuttingOffTriangleCorners", [&] { return local_CuttingOffTriangleCorners(i); });
  if (SUCCEEDED(result) && _pass == PruneAndRetract) result = local_RetractingVertices(i);
  if (FAILED(result)) return result;
  if (result == S_OK) TellProgress(GetPercentDone());
  GoToNextPosition();
  return result;
}

/// After the last one the next pass begins. Each pass makes a quarter of the percentage.
void QORPolyPPPathSmoothing::GoToNextPosition() {
  if (++_CurrentIndex >= _path->Size()) _pass = static_cast<Pass>(_pass + 1), _CurrentIndex = 2;
  const unsigned percent =
      25 * _pass + std::lround(25.0 * (_CurrentIndex - 2) / std::max(1, _path->Size() - 2));
  _percentDone = _pass == Finished ? 100 : std::clamp(percent, _percentDone, 99u);
}

// Tests

auto QORPolyPPPathSmoothing::CheckSegment(const QORPolyPPPosition& a, const QORPolyPPPosition& b)
    -> Checker::CollisionType {
  if (a.GetSpace().HasJump(a, b, _checker.GetInterpolationStep())) return Checker::Filtered;
  return _tester ? _tester->TestSegment(a, b, true) : _checker.FastTestConfigurations(a, b);
}

bool QORPolyPPPathSmoothing::IsFree(const QORPolyPPPosition& configuration) {
  _lastResult = configuration.GetType() == QORPolyPPPosition::Invalid
                    ? Checker::NoResult
                    : _checker.TestConfiguration(configuration, false).m_type;
  return _lastResult < Checker::Clash;
}

bool QORPolyPPPathSmoothing::IsFree(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                    Checker::DirectionInBiDirectionalSearch direction) {
  _checker.SetDirectionInBiDirSearch(direction);
  _lastResult = CheckSegment(a, b);
  return _lastResult < Checker::Clash;
}

// Work on one position

/// Returns true if there is nothing to try: nothing has changed around the position since it was looked at,
/// or it has to stay.
bool QORPolyPPPathSmoothing::IsSettled(int i) const {
  return i >= _path->Size() || (*_path)[i]->GetType() == QORPolyPPPosition::IntermediateTarget ||
         (_flags[i - 2] | _flags[i - 1] | _flags[i]) == 0;
}

/// Drops B, and those that take its place, as long as A and C see each other.
HRESULT QORPolyPPPathSmoothing::local_PathPruning(int i) {
  _lastResult = Checker::Free;
  if (IsSettled(i)) return S_FALSE;
  do {
    const QORPolyPPPosition &a = *(*_path)[i - 1], &b = *(*_path)[i], &c = *(*_path)[i + 1];
    if (!IsFree(a, c) || !IsNoDetour(a, b, c, {})) {
      FlagsOf(i) &= ~MayPrune;
      break;
    }
    FlagsOf(i - 1) = FlagsOf(i + 1) = MayAll;
    _path->Remove(i);
    _flags.erase(_flags.begin() + (i - 1));
    _flags.front() = _flags.back() = 0;
  } while (!IsSettled(i));
  return HasFailed() ? E_FAIL : S_OK;
}

/// A position on each leg of a corner; both null when there is no cut.
struct QORPolyPPPathSmoothing::Cut {
  QORPolyPPPositionPtr onFirstLeg, onSecondLeg;
};

/// Finds by bisection how far from B the corner can be cut, so that the segment between its legs is free.
auto QORPolyPPPathSmoothing::FindCut(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                     const QORPolyPPPosition& c) -> Cut {
  const double shorterLeg = std::min(Distance(a, b), Distance(b, c));
  double width = shorterLeg, previous = Distance(a, c), change = 1;
  double t = 1, step = 0.5;  // along the legs: 0 at A and C, 1 at B
  bool free = true;
  int tries = 0;
  Cut best;
  for (; width > _LimitSmallSegment && (t * shorterLeg > _LimitSmallSegment || !free) &&
         step * shorterLeg > _LimitSmallStep && change > _SmoothingRatioCornerEvol && !HasFailed();
       ++tries, step /= 2) {
    t += free ? -step : step;
    const auto p = Between(a, b, t), q = Between(c, b, t);
    free = Timed("Check", [&] { return IsFree(*p) && IsFree(*q) && IsFree(*p, *q); });
    if (free) best = {p, q};
    width = Distance(*p, *q);
    change = std::abs(width - previous) / previous;
    Write("ratioEvol", std::trunc(100 * change), "% previousdist ", previous, " dist ", width, " dist1 ",
          shorterLeg, " lambda ", t, " PreviousCheck ", _lastResult, "\n");
    previous = width;
  }
  Write("local_CuttingOffTriangleCorners  nbtry ", tries, " lambda ", t,
        "(_LimitSmallSegment=", _LimitSmallSegment, ")");
  return best;
}

/// Replaces B by a position on each leg.
HRESULT QORPolyPPPathSmoothing::local_CuttingOffTriangleCorners(int i) {
  if (IsSettled(i)) return S_FALSE;
  const QORPolyPPPosition &a = *(*_path)[i - 1], &b = *(*_path)[i], &c = *(*_path)[i + 1];
  const auto [p, q] = FindCut(a, b, c);
  // What is left of the legs is tested at other places than the whole legs were.
  if (!p || HasFailed() || !IsNoDetour(a, b, c, {p.get(), q.get()}) || !IsFree(a, *p) || !IsFree(*q, c)) {
    FlagsOf(i) &= ~MayCut;
    Write(" Cannot Cut ", i, "\n");
    return HasFailed() ? E_FAIL : S_OK;
  }
  _path->Replace(i, q);
  _path->Insert(p, i);
  FlagsOf(i) = MayAll;
  _flags.insert(_flags.begin() + (i - 1), MayAll);
  Write(" Cut is done ", i, "\n");
  return S_OK;
}

/// Pulls B towards the middle of A and C, when one of them is near.
HRESULT QORPolyPPPathSmoothing::local_RetractingVertices(int i) {
  if (IsSettled(i)) return S_FALSE;
  const QORPolyPPPosition &a = *(*_path)[i - 1], &b = *(*_path)[i], &c = *(*_path)[i + 1];
  const double firstLeg = Distance(a, b);
  FlagsOf(i) &= ~MayRetract;
  if (std::min(firstLeg, Distance(b, c)) > _LimitSmallSegment) return S_OK;
  const QORPolyPPPositionPtr middle = Between(a, c, 0.5);
  QORPolyPPPositionPtr best;
  double t = 1;  // 0 at the middle, 1 at B
  bool free = true;
  for (double step = 0.5; firstLeg * step > _LimitSmallStep && !HasFailed(); step /= 2) {
    t += free ? -step : step;
    const auto p = Between(*middle, b, t);
    free = IsFree(*p) && IsFree(*p, a, Checker::Backward) && IsFree(*p, c) && IsNoDetour(a, b, c, {p.get()});
    if (free) best = p;
  }
  if (best) {
    _path->Replace(i, best);
    FlagsOf(i) |= MayRetract;
  }
  return HasFailed() ? E_FAIL : S_OK;
}
