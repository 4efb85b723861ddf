/*
 * Tests the way between two configurations by sampling it at steps small enough for the current
 * precision and handing each sample to TestConfiguration. The methods differ in the order of the
 * samples, in whether they stop at the first clash and in what they report. An interruption is
 * noticed between samples, through a flag that Test reads each time. The filters are a separate
 * check on placements, which the segment tests here don't call themselves.
 */
#include "QORPolyPPConfigurationChecker.h"

#include <algorithm>

#include "QORPolyPPBisection.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORZULOutput.h"

QORPolyPPConfigurationChecker::QORPolyPPConfigurationChecker(const QORPolyPPConfigurationChecker& other)
    : QORPolyRefCounted(other),
      _precisionDistanceFactor(other._precisionDistanceFactor),
      _distanceScale(other._distanceScale),
      _steeringDistance(other._steeringDistance),
      _direction(other._direction),
      _interrupted(other._interrupted.load()) {
  // Filters hold a guiding segment that can be changed, so a copy gets its own and
  // SetFilterGuidingSegment on one checker leaves the other alone.
  for (const auto& filter : other._filters) _filters.push_back(filter->Clone());
}

/// `index` (from 0) and `count` tell which configuration of a segment it is.
QORPolyPPConfigurationChecker::CollisionType QORPolyPPConfigurationChecker::Test(
    const QORPolyPPPosition& configuration, unsigned index, unsigned count) {
  if (_interrupted) return Interrupted;
  if (configuration.GetType() != QORPolyPPPosition::Invalid) return TestConfiguration(configuration, false);
  QORZULOutput::GetOut() << "Invalid interpolation point on the scenario at Step " + std::to_string(index) +
                                "/" + std::to_string(count) + "\n";
  return NoResult;
}

// Neither `a` nor `b` is tested, only what lies between: a count of 3 gives the samples 1/4, 2/4
// and 3/4. A count of 0 tests nothing and yields Free.
QORPolyPPConfigurationChecker::CollisionType QORPolyPPConfigurationChecker::TestConfigurations(
    const QORPolyPPPosition& a, const QORPolyPPPosition& b) {
  const QORPolyPPCartesianProduct& space = a.GetSpace();
  const auto count = space.GetInterpolationStep(a, b, GetInterpolationStep(), true);
  if (!count) return NoResult;
  const auto between = zul::MakeShared<QORPolyPPPosition>(space);
  CollisionType worst = Free;
  for (unsigned k = 1; k <= *count && worst < Clash; ++k) {
    space.Interpolate(a, b, k / (*count + 1.0), *between);
    worst = std::max(worst, Test(*between, k - 1, *count));
  }
  return worst;
}

// Goes on after a clash, so there is one result for each sample; an empty list means that no
// sample was needed.
std::vector<QORPolyPPConfigurationChecker::CollisionType> QORPolyPPConfigurationChecker::TestConfigurations(
    const QORPolyPPPosition& a, const QORPolyPPPosition& b, bool useDistance) {
  const auto count = a.GetSpace().GetInterpolationStep(a, b, GetInterpolationStep(), useDistance);
  if (!count) return {NoResult};
  std::vector<CollisionType> types;
  for (const auto& between : a.GetSpace().Interpolates(a, b, *count))
    types.push_back(Test(*between, types.size(), *count));
  return types;
}

QORPolyPPConfigurationChecker::CollisionType QORPolyPPConfigurationChecker::TestConfigurations(
    const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b, QORPolyPPPositionPtr& lastValid,
    bool useDistance) {
  // This clears the output before `b` is read, so the two must not be the same variable.
  lastValid = nullptr;
  const QORPolyPPCartesianProduct& space = a.GetSpace();
  const auto count = space.GetInterpolationStep(a, *b, GetInterpolationStep(), useDistance);
  if (!count) return NoResult;
  auto before = zul::MakeShared<QORPolyPPPosition>(space),
       between = zul::MakeShared<QORPolyPPPosition>(space);
  for (unsigned k = 1; k <= *count; ++k) {
    space.Interpolate(a, *b, k / (*count + 1.0), *between);
    if (const CollisionType type = Test(*between, k - 1, *count); type >= Clash) {
      // `before` holds the last sample that passed. At k = 1 there is none yet, and the null then
      // tells the caller that nothing beyond `a` was reached.
      if (k > 1) lastValid = std::move(before);
      return type;
    }
    std::swap(before, between);
  }
  const CollisionType type = Test(*b, *count, *count);
  // Unlike the other tests this one includes the end. If that passes, the caller gets `b` itself
  // and not a copy.
  lastValid = type < Clash ? b : *count > 0 ? before : nullptr;
  return type;
}

QORPolyPPConfigurationChecker::CollisionType QORPolyPPConfigurationChecker::FastTestConfigurations(
    const QORPolyPPPosition& a, const QORPolyPPPosition& b) {
  const QORPolyPPCartesianProduct& space = a.GetSpace();
  const auto count = space.GetInterpolationStep(a, b, GetInterpolationStep(), true);
  if (!count) return NoResult;
  const auto between = zul::MakeShared<QORPolyPPPosition>(space);
  QORPolyPPBisection order(*count);
  CollisionType worst = Free;
  // Next numbers the samples from 0, hence k + 1: of 3 samples, number 1 lies at 2/4. When several
  // samples clash, the order decides which one ends the test.
  for (unsigned k; worst < Clash && order.Next(k);) {
    space.Interpolate(a, b, (k + 1) / (*count + 1.0), *between);
    worst = std::max(worst, Test(*between, k, *count));
  }
  return worst;
}

QORPolyPPPath QORPolyPPConfigurationChecker::InterpolatePath(const QORPolyPPPath& path,
                                                             bool useDistance) const {
  QORPolyPPPath result;
  for (int i = 1; i <= path.Size(); ++i) {
    result.Append(path[i]);
    if (i == path.Size()) break;
    const QORPolyPPCartesianProduct& space = path[i]->GetSpace();
    const auto count =
        space.GetInterpolationStep(*path[i], *path[i + 1], GetInterpolationStep(), useDistance);
    // A segment for which no step count can be found keeps just its two ends.
    for (const auto& between : space.Interpolates(*path[i], *path[i + 1], count.value_or(0)))
      result.Append(between);
  }
  return result;
}

// The tests don't clear the flag, so it has to be set back to false before the checker gives
// results again.
void QORPolyPPConfigurationChecker::InterruptSegmentTest(bool interrupt) { _interrupted = interrupt; }

QORPolyPPConfigurationChecker::LevelOfDetail QORPolyPPConfigurationChecker::GetPrecisionLevel() const {
  // Comparing doubles exactly works because SetPrecisionLevel stores these same literals, so the
  // two methods must change together. Any other factor is OtherLevel.
  return _precisionDistanceFactor == 0.01     ? CoarseLevel
         : _precisionDistanceFactor == 0.001  ? MediumLevel
         : _precisionDistanceFactor == 0.0001 ? FineLevel
                                              : OtherLevel;
}

void QORPolyPPConfigurationChecker::SetPrecisionLevel(LevelOfDetail level) {
  // OtherLevel has no factor of its own and ends up with the fine one.
  _precisionDistanceFactor = level == CoarseLevel ? 0.01 : level == MediumLevel ? 0.001 : 0.0001;
}

HRESULT QORPolyPPConfigurationChecker::AddFilter(zul::SharedPtr<QORPolyPPConfigurationFilter> filter) {
  if (!filter) return E_FAIL;
  _filters.push_back(std::move(filter));
  return S_OK;
}

HRESULT QORPolyPPConfigurationChecker::RemoveFilter(const QORPolyPPConfigurationFilter* filter) {
  if (!filter) return E_INVALIDARG;
  // A filter that was added twice goes altogether, and one that isn't there still counts as
  // success.
  std::erase(_filters, filter);
  return S_OK;
}

void QORPolyPPConfigurationChecker::SetFilterGuidingSegment(int segment) {
  for (const auto& filter : _filters) filter->SetGuidingSegment(segment);
}

bool QORPolyPPConfigurationChecker::FilterConfiguration(const QORMathTransformation& placement) const {
  // Every filter has to accept the placement; without filters each placement passes.
  return std::all_of(_filters.begin(), _filters.end(),
                     [&](const auto& filter) { return filter->Filter(placement); });
}
