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
  for (const auto& filter : other._filters) _filters.push_back(filter->Clone());
}

QORPolyPPConfigurationChecker::CollisionType QORPolyPPConfigurationChecker::Test(
    const QORPolyPPPosition& configuration) {
  if (_interrupted) return Interrupted;
  if (configuration.GetType() == QORPolyPPPosition::Invalid) return NoResult;
  return TestConfiguration(configuration, false);
}

QORPolyPPConfigurationChecker::CollisionType QORPolyPPConfigurationChecker::TestConfigurations(
    const QORPolyPPPosition& a, const QORPolyPPPosition& b) {
  const QORPolyPPCartesianProduct& space = a.GetSpace();
  const auto count = space.GetInterpolationStep(a, b, GetInterpolationStep(), true);
  if (!count) return NoResult;
  const auto between = zul::MakeShared<QORPolyPPPosition>(space);
  CollisionType worst = Free;
  for (unsigned k = 1; k <= *count && worst < Clash; ++k) {
    space.Interpolate(a, b, k / (*count + 1.0), *between);
    worst = std::max(worst, Test(*between));
  }
  return worst;
}

QORPolyPPConfigurationChecker::CollisionType QORPolyPPConfigurationChecker::TestConfigurations(
    const QORPolyPPPosition& a, const QORPolyPPPositionPtr& b, QORPolyPPPositionPtr& lastValid,
    bool useDistance) {
  lastValid = nullptr;
  const QORPolyPPCartesianProduct& space = a.GetSpace();
  const auto count = space.GetInterpolationStep(a, *b, GetInterpolationStep(), useDistance);
  if (!count) return NoResult;
  auto before = zul::MakeShared<QORPolyPPPosition>(space),
       between = zul::MakeShared<QORPolyPPPosition>(space);
  for (unsigned k = 1; k <= *count; ++k) {
    space.Interpolate(a, *b, k / (*count + 1.0), *between);
    if (const CollisionType type = Test(*between); type >= Clash) {
      if (k > 1) lastValid = std::move(before);
      return type;
    }
    std::swap(before, between);
  }
  const CollisionType type = Test(*b);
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
  for (unsigned k; worst < Clash && order.Next(k);) {
    space.Interpolate(a, b, (k + 1) / (*count + 1.0), *between);
    worst = std::max(worst, Test(*between));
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
    for (const auto& between : space.Interpolates(*path[i], *path[i + 1], count.value_or(0)))
      result.Append(between);
  }
  return result;
}

void QORPolyPPConfigurationChecker::InterruptSegmentTest(bool interrupt) { _interrupted = interrupt; }

QORPolyPPConfigurationChecker::LevelOfDetail QORPolyPPConfigurationChecker::GetPrecisionLevel() const {
  return _precisionDistanceFactor == 0.01     ? CoarseLevel
         : _precisionDistanceFactor == 0.001  ? MediumLevel
         : _precisionDistanceFactor == 0.0001 ? FineLevel
                                              : OtherLevel;
}

void QORPolyPPConfigurationChecker::SetPrecisionLevel(LevelOfDetail level) {
  _precisionDistanceFactor = level == CoarseLevel ? 0.01 : level == MediumLevel ? 0.001 : 0.0001;
}

HRESULT QORPolyPPConfigurationChecker::AddFilter(zul::SharedPtr<QORPolyPPConfigurationFilter> filter) {
  if (!filter) return E_FAIL;
  _filters.push_back(std::move(filter));
  return S_OK;
}

HRESULT QORPolyPPConfigurationChecker::RemoveFilter(const QORPolyPPConfigurationFilter* filter) {
  if (!filter) return E_INVALIDARG;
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
