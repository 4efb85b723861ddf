#include "QORPolyPPConfigurationChecker.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "QORPolyPPBisection.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPRRTNode.h"
#include "QORPolyPPReport.h"

using namespace Poly::Planning;

using CollisionType = QORPolyPPConfigurationChecker::CollisionType;

/// One test of a segment, from counting its configurations to the end. Keeps the checker's progress.
///
/// Between two configurations there may be something that neither of them touches, so the way is asked about
/// as well. Where it is straight, one question comes before all tests and spares most of them; elsewhere each
/// step gets a question of its own.
class QORPolyPPConfigurationChecker::SegmentTest {
 public:
  SegmentTest(QORPolyPPConfigurationChecker& checker, const QORPolyPPCartesianProduct& space,
              const QORPolyPPPosition& a, const QORPolyPPPosition& b, bool useDistance)
      : _checker(checker),
        _space(space),
        _a(a),
        _b(b),
        _useDistance(useDistance),
        _isStraight(space.GoesStraight()),
        _count(space.GetInterpolationStep(a, b, checker.GetInterpolationStep(), useDistance)) {
    checker._progress.startNode = a.GetNode();
    checker._progress.count = Count();
  }
  ~SegmentTest() {
    _checker._progress.startNode = nullptr;
    ++_checker._progress.finishedSegments;
  }

  bool IsCounted() const { return _count != QORPolyPPCartesianProduct::Uncountable; }
  unsigned Count() const { return IsCounted() ? _count : 0; }

  /// Fills the cache with what the space's `Interpolate` gives for the checker's step.
  void FillByInterpolate() {
    Fill([&](double step) {
      unsigned count;
      return _space.Interpolate(_a, _b, step, count, _useDistance);
    });
  }
  /// The same by `Interpolates`, which may give fewer.
  void FillByInterpolates() {
    Fill([&](double step) { return _space.Interpolates(_a, _b, step, _useDistance); });
  }

  /// Returns true if the segment can have a result. If not, it reports the configuration that is to blame.
  bool IsTestable() const {
    if (!IsCounted()) return false;
    for (unsigned k = 0; k < Count() && !_isStraight; ++k)
      if (!IsValid(_checker._cache[k], k)) return false;
    return true;
  }
  bool IsValid(const QORPolyPPPositionPtr& configuration, unsigned k) const {
    if (configuration && configuration->GetType() != QORPolyPPPosition::Invalid) return true;
    QORPolyPPReport::Write("Invalid interpolation point on the scenario at Step ", k, "/", Count(), "\n");
    return false;
  }

  /// Returns configuration k, and leaves the one before it where it is.
  const QORPolyPPPositionPtr& Get(unsigned k) const {
    if (!_isStraight) return _checker._cache[k];
    if (_checker._cache.size() < 2) _checker._cache.resize(2);
    QORPolyPPPositionPtr& position = _checker._cache[k % 2];
    _space.Recycle(position);
    _space.InterpolateStraight(_a, _b, (k + 1) / (Count() + 1.0), *position);
    return position;
  }

  CollisionType Test(const QORPolyPPPositionPtr& configuration, unsigned k) const {
    _checker._progress.index = k;
    if (!IsValid(configuration, k)) return NoResult;
    if (!_checker._interrupted) return _checker.TestConfiguration(*configuration, false);
    QORPolyPPReport::Write("[TestConfiguration] interupted!\n");
    return Interrupted;
  }

  /// Tests the configurations between the ends: in order, or the middle one first. Returns the worst code.
  CollisionType TestBetween(bool middleFirst) {
    AskForWay();
    if (_way.nbReachable <= Count()) return Clash;
    const unsigned first = std::min(GetFirstUnknown(), std::max(Count(), 1u) - 1);
    QORPolyPPBisection order(Count() - first);
    CollisionType worst = Free;
    for (unsigned i = 0, next = 0; worst < Clash && first + i < Count(); ++i) {
      if (middleFirst)
        order.Next(next);
      else
        next = i;
      worst = std::max(worst, Test(Get(first + next), first + next));
    }
    if (_isStraight || worst >= Clash) return worst;
    const QORPolyPPPosition* last = &_a;
    for (unsigned k = 0; k <= Count(); ++k) {
      const QORPolyPPPosition& next = k < Count() ? *_checker._cache[k] : _b;
      if (IsCut(*last, next)) return Clash;
      last = &next;
    }
    return worst;
  }

  /// Tests the configurations in order, the end last, up to the first that is refused.
  CollisionType FindLastValid(const QORPolyPPPositionPtr& end, QORPolyPPPositionPtr& lastValid) {
    AskForWay();
    const QORPolyPPPositionPtr* accepted = nullptr;
    CollisionType type = Free;
    const auto testFrom = [&](unsigned first) {
      type = Free;
      for (unsigned k = first; k <= Count() && type < Clash; ++k) {
        if (k >= _way.nbReachable) {
          type = Clash;
          return;
        }
        const QORPolyPPPositionPtr& next = k < Count() ? Get(k) : end;
        type = Test(next, k);
        if (type < Clash && !_isStraight && IsCut(accepted ? **accepted : _a, *next)) type = Clash;
        if (type < Clash) accepted = &next;
      }
    };
    const unsigned first = GetFirstUnknown();
    testFrom(first);
    // What is free of obstacles may be refused for another reason, and then perhaps only from somewhere on.
    if (!accepted && first > 0 && type != Interrupted) testFrom(0);
    lastValid = accepted ? *accepted : nullptr;
    return type;
  }

 private:
  /// Only a space with a way of its own is asked, since asking costs more than a cheap test.
  template <class Ask>
  void Fill(Ask ask) {
    if (!IsCounted() || _isStraight) return;
    if (!_space.HasOwnWay()) return _space.InterpolateCached(_a, _b, Count(), _checker._cache);
    _checker._cache = ask(_checker.GetInterpolationStep());
    _count = _checker._progress.count = static_cast<unsigned>(_checker._cache.size());
  }

  void AskForWay() {
    if (_isStraight && !_checker._interrupted)
      _way = _checker.FindOpenWayBetweenEnds(_space, _a, _b, Count() + 1);
  }
  /// Returns the last configuration that is known to meet nothing: it is tested for all before it, since
  /// there are other reasons to refuse them.
  unsigned GetFirstUnknown() const { return std::min(Count(), std::max(_way.nbFree, 1u) - 1); }
  bool IsCut(const QORPolyPPPosition& from, const QORPolyPPPosition& to) const {
    return _checker.FindOpenWayBetweenEnds(_space, from, to, 1).nbReachable < 1;
  }

  QORPolyPPConfigurationChecker& _checker;
  const QORPolyPPCartesianProduct& _space;
  const QORPolyPPPosition &_a, &_b;
  const bool _useDistance, _isStraight;
  unsigned _count;
  OpenWay _way;
};

QORPolyPPConfigurationChecker::QORPolyPPConfigurationChecker(const QORPolyPPConfigurationChecker& other)
    : QORPolyRefCounted(other),
      _precisionDistanceFactor(other._precisionDistanceFactor),
      _distanceScale(other._distanceScale),
      _steeringDistance(other._steeringDistance),
      _direction(other._direction),
      _box(other._box),
      _interrupted(other._interrupted.load()) {
  for (const auto& filter : other._filters) _filters.push_back(filter->Clone());
}

bool QORPolyPPConfigurationChecker::IsA(const char* className) const {
  return className && std::string_view(className) == "QORPolyPPConfigurationChecker";
}

CollisionType QORPolyPPConfigurationChecker::TestConfigurations(const QORPolyPPPosition& a,
                                                                const QORPolyPPPosition& b) {
  SegmentTest segment(*this, a.GetSpace(), a, b, true);
  segment.FillByInterpolate();
  return segment.IsTestable() ? segment.TestBetween(/*middleFirst=*/false) : NoResult;
}

CollisionType QORPolyPPConfigurationChecker::FastTestConfigurations(const QORPolyPPPosition& a,
                                                                    const QORPolyPPPosition& b) {
  SegmentTest segment(*this, a.GetSpace(), a, b, true);
  segment.FillByInterpolate();
  return segment.IsTestable() ? segment.TestBetween(/*middleFirst=*/true) : NoResult;
}

std::vector<CollisionType> QORPolyPPConfigurationChecker::TestConfigurations(const QORPolyPPPosition& a,
                                                                             const QORPolyPPPosition& b,
                                                                             unsigned) {
  SegmentTest segment(*this, a.GetSpace(), a, b, /*useDistance=*/false);
  if (!segment.IsCounted()) return {NoResult};
  segment.FillByInterpolates();
  std::vector<CollisionType> types;
  for (unsigned k = 0; k < segment.Count(); ++k) types.push_back(segment.Test(segment.Get(k), k));
  return types;
}

CollisionType QORPolyPPConfigurationChecker::TestConfigurations(const QORPolyPPPosition& a,
                                                                const QORPolyPPPositionPtr& b,
                                                                QORPolyPPPositionPtr& lastValid,
                                                                bool useDistance) {
  if (b) {
    SegmentTest segment(*this, a.GetSpace(), a, *b, useDistance);
    segment.FillByInterpolates();
    if (segment.IsTestable() && segment.IsValid(b, segment.Count()))
      return segment.FindLastValid(b, lastValid);
  }
  lastValid = nullptr;
  return NoResult;
}

CollisionType QORPolyPPConfigurationChecker::TestConfigurationsCached(const QORPolyPPCartesianProduct& space,
                                                                      const QORPolyPPPosition& a,
                                                                      const QORPolyPPPositionPtr& b,
                                                                      QORPolyPPPositionPtr& lastValid,
                                                                      bool useDistance) {
  if (b) {
    SegmentTest segment(*this, space, a, *b, useDistance);
    segment.FillByInterpolates();
    if (segment.IsCounted()) return segment.FindLastValid(b, lastValid);
  }
  lastValid = nullptr;
  return NoResult;
}

QORPolyPPConfigurationChecker::OpenWay QORPolyPPConfigurationChecker::FindOpenWayBetweenEnds(
    const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a, const QORPolyPPPosition& b,
    unsigned nbSteps) {
  OpenWay way = FindOpenWayFrom(space, a, b, nbSteps);
  if (way.nbReachable + 1 == nbSteps && FindOpenWayFrom(space, b, a, nbSteps).nbReachable > 0 &&
      TestConfiguration(b, false) >= Clash)
    way.nbReachable = nbSteps;
  return way;
}

/// Lets the thing leave its first configuration also where that is refused.
QORPolyPPConfigurationChecker::OpenWay QORPolyPPConfigurationChecker::FindOpenWayFrom(
    const QORPolyPPCartesianProduct& space, const QORPolyPPPosition& a, const QORPolyPPPosition& b,
    unsigned nbSteps) {
  const OpenWay way = FindOpenWay(space, a, b, nbSteps, /*isLeaving=*/false);
  const bool isTested = a.GetNode() && a.GetNode()->GetParent();  // as all nodes but the roots are
  if (way.nbReachable > 0 || isTested || TestConfiguration(a, false) < Clash) return way;

  // What only touches something is free as soon as it moves away from it.
  constexpr double Moment = 1e-3;  // of a step
  const auto near = zul::MakeShared<QORPolyPPPosition>(a);
  const auto goTo = [&](double step) { space.InterpolateStraight(a, b, step / nbSteps, *near); };
  goTo(Moment);
  const unsigned nbReachable = FindOpenWay(space, *near, b, nbSteps, /*isLeaving=*/false).nbReachable;
  if (nbReachable > 0) return {0, nbReachable};
  // If it is free when it moves back, it was about to enter something. Else it is inside already or slides
  // along something. Then the next configuration has to tell whether it gets out, and nothing else may be
  // entered before.
  goTo(-Moment);
  if (TestConfiguration(*near, false) < Clash) return way;
  goTo(1);
  if (FindOpenWay(space, a, *near, 1, /*isLeaving=*/true).nbReachable < 1) return way;
  if (nbSteps == 1) return {0, 1};
  const unsigned nbLater = FindOpenWay(space, *near, b, nbSteps - 1, /*isLeaving=*/false).nbReachable;
  return {0, nbLater < nbSteps ? nbLater + 1 : nbSteps};
}

void QORPolyPPConfigurationChecker::InitCache(const QORPolyPPCartesianProduct& space, unsigned count) {
  _cache.resize(std::min(count, QORPolyPPCartesianProduct::MaxInterpolationSteps));
  for (QORPolyPPPositionPtr& position : _cache) space.Recycle(position);
}

QORPolyPPPath QORPolyPPConfigurationChecker::InterpolatePath(const QORPolyPPPath& path,
                                                             bool useDistance) const {
  QORPolyPPPath result;
  for (int i = 1; i <= path.Size(); ++i) {
    result.Append(path[i]);
    if (i == path.Size()) break;
    for (const auto& between :
         path[i]->GetSpace().Interpolates(*path[i], *path[i + 1], GetInterpolationStep(), useDistance))
      result.Append(between);
  }
  return result;
}

void QORPolyPPConfigurationChecker::InterruptSegmentTest(bool interrupt) {
  _interrupted = interrupt;
  if (interrupt) QORPolyPPReport::Write("[QORPolyPPConfigurationChecker] received interupt signal!\n");
}

void QORPolyPPConfigurationChecker::SetPrecisionDistanceFactor(double factor) {
  _precisionDistanceFactor = factor;
  for (const auto& observer : _observers) observer.checker->SetPrecisionDistanceFactor(factor);
}

void QORPolyPPConfigurationChecker::SetDistanceScale(double scale) {
  _distanceScale = scale, _steeringDistance = scale / 4;
  for (const auto& observer : _observers) observer.checker->SetDistanceScale(scale);
}

QORPolyPPConfigurationChecker::LevelOfDetail QORPolyPPConfigurationChecker::GetPrecisionLevel() const {
  return _precisionDistanceFactor == 0.01     ? CoarseLevel
         : _precisionDistanceFactor == 0.001  ? MediumLevel
         : _precisionDistanceFactor == 0.0001 ? FineLevel
                                              : OtherLevel;
}

void QORPolyPPConfigurationChecker::SetPrecisionLevel(LevelOfDetail level) {
  SetPrecisionDistanceFactor(level == CoarseLevel ? 0.01 : level == MediumLevel ? 0.001 : 0.0001);
}

HRESULT QORPolyPPConfigurationChecker::AddFilter(zul::SharedPtr<QORPolyPPConfigurationFilter> filter) {
  if (!filter) return E_FAIL;
  for (const auto& observer : _observers) observer.checker->AddFilter(filter);
  _filters.push_back(std::move(filter));
  return S_OK;
}

HRESULT QORPolyPPConfigurationChecker::RemoveFilter(const QORPolyPPConfigurationFilter* filter) {
  if (!filter) return E_INVALIDARG;
  for (const auto& observer : _observers) observer.checker->RemoveFilter(filter);
  std::erase(_filters, filter);
  return S_OK;
}

void QORPolyPPConfigurationChecker::SetFilterGuidingSegment(int segment) {
  for (const auto& filter : _filters) filter->SetGuidingSegment(segment);
}

bool QORPolyPPConfigurationChecker::FilterConfiguration(const QORMathTransformation& placement) const {
  return std::all_of(_filters.begin(), _filters.end(),
                     [&](const auto& filter) { return filter->Filter(placement); });
}

void QORPolyPPConfigurationChecker::RegisterTestObserver(zul::SharedPtr<TestObserver> observer) {
  if (observer && std::find(_testObservers.begin(), _testObservers.end(), observer) == _testObservers.end())
    _testObservers.push_back(std::move(observer));
}

void QORPolyPPConfigurationChecker::NotifyTestObservers(const QORPolyPPPosition& configuration,
                                                        const Collision& collision) const {
  for (const auto& observer : _testObservers) observer->OnTest(configuration, collision);
  if (!_callback) return;
  struct Turn {
    QORPolyPathPlanningSolverCallback& callback;
    explicit Turn(QORPolyPathPlanningSolverCallback& c) : callback(c) { callback.Lock(); }
    ~Turn() { callback.UnLock(); }
  } const turn(*_callback);
  _callback->TestConfiguration(&configuration, collision.m_type);
}

void QORPolyPPConfigurationChecker::RegisterObserver(PPCheckerObserver observer) {
  if (observer.checker && observer.checker != this) _observers.push_back(observer);
}

void QORPolyPPConfigurationChecker::UnregisterObserver(PPCheckerObserver observer) {
  std::erase_if(_observers,
                [&](const PPCheckerObserver& known) { return known.checker == observer.checker; });
}
