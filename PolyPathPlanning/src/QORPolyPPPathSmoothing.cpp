/*
 * Shortens a path in passes over its inner positions: each position is first pruned if its
 * neighbours can be joined directly, and depending on the pass its corner is then cut or it is
 * retracted. Positions count from 1, and _flags holds one entry per position saying what is still
 * worth trying, so path and flags have to grow and shrink together. After SetPath the Run methods
 * drive Step, which calls Advance until the percentage rises. A test without result sets _noResult
 * and ends the step with E_FAIL.
 */
#include "QORPolyPPPathSmoothing.h"

#include <algorithm>
#include <cmath>

#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPParallelSegmentTester.h"

// Letters: B is the position worked on, A the one before and C the one after it.

using Checker = QORPolyPPConfigurationChecker;

namespace {

double Distance(const QORPolyPPPositionPtr& a, const QORPolyPPPositionPtr& b) {
  return a->GetSpace().Distance(*a, *b, true);
}

QORPolyPPPositionPtr Between(const QORPolyPPPositionPtr& a, const QORPolyPPPositionPtr& b, double t) {
  return a->GetSpace().Interpolate(*a, *b, t);
}

}  // namespace

// With an interpolation step of 1, _smallSegment is 2 and _smallStep 0.1. Both are worked out
// once, from the step that the checker has at this moment.
QORPolyPPPathSmoothing::QORPolyPPPathSmoothing(Checker& checker)
    : _checker(checker),
      _smallSegment(2 * checker.GetInterpolationStep()),
      _smallStep(0.05 * _smallSegment) {}

QORPolyPPPathSmoothing::~QORPolyPPPathSmoothing() = default;

HRESULT QORPolyPPPathSmoothing::ActivateMultiThreading(int nbThreads) {
  auto tester = std::make_unique<QORPolyPPParallelSegmentTester>(_checker, nbThreads);
  // An earlier tester stays in use when the new one has no threads.
  if (tester->GetNbThreads() == 0) return S_FALSE;
  _tester = std::move(tester);
  return S_OK;
}

HRESULT QORPolyPPPathSmoothing::SetPath(QORPolyPPPath& path) {
  // The same path at the same size keeps its pass, index and flags, so that smoothing can go on.
  if (_path == &path && static_cast<int>(_flags.size()) == path.Size()) return S_FALSE;
  _path = &path;
  _pass = Prune, _index = 2;
  _flags.assign(path.Size(), MayAll);
  if (!_flags.empty()) _flags.front() = _flags.back() = 0;
  return S_OK;
}

unsigned QORPolyPPPathSmoothing::GetPercentDone() const {
  if (!_path) return 0;
  if (_path->Size() <= 2 || _pass == Finished) return 100;
  // Each pass is worth 25 percent, in whole numbers: with 12 positions, _index 7 adds 25 * 5 / 10
  // = 12.
  return 25 * _pass + 25 * (_index - 2) / (_path->Size() - 2);
}

HRESULT QORPolyPPPathSmoothing::RunSmoothing(QORPolyPPPath& path) {
  // Makes SetPath start afresh even for the path it already has.
  _path = nullptr;
  SetPath(path);
  return RunTo(Finished);
}

HRESULT QORPolyPPPathSmoothing::RunSmoothingStep() {
  // Advance has set _index back to 2 by then. The flags are kept, so a further round passes over
  // settled positions.
  if (_pass == Finished) _pass = Prune;
  return Step(Finished);
}

HRESULT QORPolyPPPathSmoothing::RunRemoveOnlyStep() {
  _pass = Prune, _index = 2;
  return RunTo(PruneAndCut);
}

HRESULT QORPolyPPPathSmoothing::RunTo(Pass end) {
  HRESULT result;
  do result = Step(end);
  while (SUCCEEDED(result) && _pass < end);
  return result;
}

/// Works until the percentage has risen or this pass begins.
HRESULT QORPolyPPPathSmoothing::Step(Pass end) {
  if (!_path || static_cast<int>(_flags.size()) != _path->Size()) return E_FAIL;
  _noResult = false;
  if (_observer && _pass == Prune && _index == 2) _observer->OnCurInputs(*_path);
  HRESULT result = S_OK;
  const unsigned before = GetPercentDone();
  while (SUCCEEDED(result) && _pass < end && GetPercentDone() <= before) result = Advance();
  if (_observer) _observer->OnProgress(*_path, GetPercentDone());
  return result;
}

/// Works on one position; after the last one the next pass begins.
HRESULT QORPolyPPPathSmoothing::Advance() {
  // Pruning comes first in every pass, because cut or moved corners may have made positions
  // superfluous.
  HRESULT result = PathPruning(_index);
  if (SUCCEEDED(result) && _pass == PruneAndCut) result = CutCorner(_index);
  if (SUCCEEDED(result) && _pass == PruneAndRetract) result = Retract(_index);
  if (++_index >= _path->Size()) {
    _pass = static_cast<Pass>(_pass + 1);
    _index = 2;
  }
  return result;
}

bool QORPolyPPPathSmoothing::Accept(Checker::CollisionType type) {
  if (type == Checker::NoResult) _noResult = true;
  return type < Checker::Clash;
}

bool QORPolyPPPathSmoothing::IsFree(const QORPolyPPPosition& configuration) {
  return Accept(_checker.TestConfiguration(configuration, false));
}

bool QORPolyPPPathSmoothing::IsFree(const QORPolyPPPosition& a, const QORPolyPPPosition& b, int direction) {
  _checker.SetDirectionInBiDirSearch(direction);
  return Accept(_tester ? _tester->TestSegment(a, b) : _checker.FastTestConfigurations(a, b));
}

/// Nothing changed around the position since it was looked at, or it has to stay where it is.
bool QORPolyPPPathSmoothing::IsSettled(int i) const {
  return i >= _path->Size() || (*_path)[i]->GetType() == QORPolyPPPosition::IntermediateTarget ||
         (_flags[i - 2] | _flags[i - 1] | _flags[i]) == 0;
}

HRESULT QORPolyPPPathSmoothing::PathPruning(int i) {
  while (!IsSettled(i)) {
    if (!IsFree(*(*_path)[i - 1], *(*_path)[i + 1])) {
      FlagsOf(i) &= ~MayPrune;
      break;
    }
    // Set before the removal, while i - 1 and i + 1 still name the neighbours. Afterwards i is the
    // old i + 1, which the loop tries next.
    FlagsOf(i - 1) = FlagsOf(i + 1) = MayAll;
    _path->Remove(i);
    _flags.erase(_flags.begin() + (i - 1));
  }
  return _noResult ? E_FAIL : S_OK;
}

/// Replaces B by a position on each leg, by bisection as far from B as the segment between them is free.
HRESULT QORPolyPPPathSmoothing::CutCorner(int i) {
  if (IsSettled(i)) return S_OK;
  const QORPolyPPPositionPtr a = (*_path)[i - 1], b = (*_path)[i], c = (*_path)[i + 1];
  const double shorterLeg = std::min(Distance(a, b), Distance(b, c));
  double width = shorterLeg, previous = Distance(a, c), change = 1;
  double t = 1, step = 0.5;  // along the legs: 0 at A and C, 1 at B
  bool free = true;
  QORPolyPPPositionPtr onFirstLeg, onSecondLeg;
  while (width > _smallSegment && (t * shorterLeg > _smallSegment || !free) &&
         step * shorterLeg > _smallStep && change > _ratioCornerEvol && !_noResult) {
    // Free at 0.5 leads to 0.25, blocked there leads back to 0.375, so the last free pair is the
    // one farthest from B.
    t += free ? -step : step;
    step /= 2;
    auto p = Between(a, b, t), q = Between(c, b, t);
    width = Distance(p, q);
    change = std::abs(width - previous) / previous;
    previous = width;
    free = IsFree(*p) && IsFree(*q) && IsFree(*p, *q);
    if (free) onFirstLeg = std::move(p), onSecondLeg = std::move(q);
  }
  if (_noResult) return E_FAIL;
  if (!onFirstLeg || Distance(a, onFirstLeg) + Distance(onFirstLeg, onSecondLeg) + Distance(onSecondLeg, c) >
                         Distance(a, b) + Distance(b, c)) {
    FlagsOf(i) &= ~MayCut;
    return S_OK;
  }
  // Replacing before inserting puts the position on the first leg at i and the other at i + 1.
  _path->Replace(i, std::move(onSecondLeg));
  _path->Insert(std::move(onFirstLeg), i);
  FlagsOf(i) = MayAll;
  _flags.insert(_flags.begin() + (i - 1), MayAll);
  return S_OK;
}

/// Pulls B towards the middle of A and C, when one of them is near.
HRESULT QORPolyPPPathSmoothing::Retract(int i) {
  if (IsSettled(i)) return S_OK;
  const QORPolyPPPositionPtr a = (*_path)[i - 1], b = (*_path)[i], c = (*_path)[i + 1];
  const double first = Distance(a, b), second = Distance(b, c);
  // Cleared whatever the outcome; a flag left on B or a neighbour still lets B be tried again.
  FlagsOf(i) &= ~MayRetract;
  if (std::min(first, second) > _smallSegment) return S_OK;
  const QORPolyPPPositionPtr middle = Between(a, c, 0.5);
  QORPolyPPPositionPtr best;
  double t = 1;  // 0 at the middle, 1 at B
  bool free = true;
  for (double step = 0.5; first * step > _smallStep && !_noResult; step /= 2) {
    t += free ? -step : step;
    auto p = Between(middle, b, t);
    // The leg to A is tested against the direction of the path, hence the -1.
    free = IsFree(*p) && IsFree(*p, *a, -1) && IsFree(*p, *c) &&
           Distance(a, p) + Distance(p, c) <= first + second;
    if (free) best = std::move(p);
  }
  if (_noResult) return E_FAIL;
  if (best) {
    _path->Replace(i, std::move(best));
    // Unsettles the neighbours as well, whose segments to B have changed.
    FlagsOf(i) |= MayPrune;
  }
  return S_OK;
}
