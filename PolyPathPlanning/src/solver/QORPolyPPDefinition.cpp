/*
 * Keeps a planning problem for the search: the start, the final target, a list of configurations
 * to pass on the way, tubes that guide an anchor point, and segments given by the user. After
 * `ReStart`, repeated calls of `GetNextTarget` walk through the list and end with the final
 * target, while a second index tells which waypoint comes next. `ChangeLimits` leads from tube to
 * tube in the same forward manner. The indices and the list are used under `_mutex`. Guides,
 * segments and observers are changed without it, so they belong to the set-up, before several
 * threads share the object.
 */
#include "QORPolyPPDefinition.h"

#include <algorithm>
#include <cmath>
#include <iostream>

#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPGuidingPlanner.h"
#include "QORPolyPPTargetDefinitionStrict.h"

// The target definition is made from the member, as the parameter has been moved from by then.
// This needs `_target` to be declared before `_targetDefinition`.
QORPolyPPDefinition::QORPolyPPDefinition(QORPolyPPPositionPtr start, QORPolyPPPositionPtr target)
    : _start(std::move(start)),
      _target(std::move(target)),
      _targetDefinition(zul::MakeShared<QORPolyPPTargetDefinitionStrict>(_target)) {}

QORPolyPPDefinition::QORPolyPPDefinition(QORPolyPPPositionPtr start,
                                         zul::SharedPtr<QORPolyPPTargetDefinitionBase> targetDefinition)
    : _start(std::move(start)), _targetDefinition(std::move(targetDefinition)) {
  if (!_start || !_targetDefinition) return;
  const auto targets = _targetDefinition->GetValidTargetFrom(*_start);
  // If nothing is offered, the target stays null until `SetTarget` is called.
  if (!targets.empty()) _target = targets.front();
}

/// A target definition may make the same configuration anew each time. Then those who hold it keep it.
void QORPolyPPDefinition::SetTarget(QORPolyPPPositionPtr target) {
  if (_target && _target->toVector() == target->toVector()) return;
  _target = std::move(target);
  for (const auto& observer : _observers) observer->OnTarget(_target.get());
}

// Configurations are measured against the start, so without a start nothing fits.
bool QORPolyPPDefinition::Fits(const QORPolyPPPositionPtr& configuration) const {
  return configuration && _start && configuration->Dimension() == _start->Dimension() &&
         configuration->IsFinite();
}

HRESULT QORPolyPPDefinition::AppendIntermediateTarget(QORPolyPPPositionPtr configuration) {
  if (!Fits(configuration)) return E_FAIL;
  if (configuration->GetType() != QORPolyPPPosition::IntermediateTarget &&
      configuration->GetType() != QORPolyPPPosition::IntermediatePosition)
    return E_FAIL;
  {
    // The lock ends before the observers are told, so they may call the getters here that lock for
    // themselves.
    std::lock_guard lock(_mutex);
    _intermediate.Append(configuration);
  }
  for (const auto& observer : _observers) observer->OnIntermediateTarget(configuration.get());
  return S_OK;
}

HRESULT QORPolyPPDefinition::InsertNewBlackHole(QORPolyPPPositionPtr configuration) {
  if (!Fits(configuration) || configuration->GetType() != QORPolyPPPosition::IntermediatePosition)
    return E_FAIL;
  {
    std::lock_guard lock(_mutex);
    // The new waypoint becomes the next one to pass, and the current target moves up by one place.
    // With waypoint 1 and target 2, the insertion goes to 1 and the target is then found at 3. An
    // index of 0 means that `GetNextTarget` has not been called yet, and has to stay 0.
    _intermediate.Insert(configuration, _waypointIndex);
    if (_targetIndex > 0) ++_targetIndex;
  }
  for (const auto& observer : _observers) observer->OnBlackHole(configuration.get());
  return S_OK;
}

int QORPolyPPDefinition::GetNbIntermediatePosition() const {
  std::lock_guard lock(_mutex);
  return _intermediate.Size();
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetIntermediatePositionByIndex(int index) const {
  std::lock_guard lock(_mutex);
  // Callers count from 0, the list from 1. The null behind the last position is what ends the loop
  // in `RegisterObserver`.
  return index >= 0 && index < _intermediate.Size() ? _intermediate[index + 1] : nullptr;
}

void QORPolyPPDefinition::ReStart() {
  std::lock_guard lock(_mutex);
  _targetIndex = 0, _waypointIndex = 1, _currentGuide = -1, _changesPutOff = 0;
}

// Steps to the next entry of type `IntermediateTarget`, or past the list to the final target;
// after that the answer is null. The entries skipped are the waypoints of this stretch. With a
// waypoint, a target and a waypoint in the list, the first call returns entry 2 with waypoint
// index 1, the second the final target with waypoint index 3, and the third null.
QORPolyPPPositionPtr QORPolyPPDefinition::GetNextTarget() {
  std::lock_guard lock(_mutex);
  if (AtFinalTarget()) return {};
  _waypointIndex = ++_targetIndex;
  while (!AtFinalTarget() && _intermediate[_targetIndex]->GetType() != QORPolyPPPosition::IntermediateTarget)
    ++_targetIndex;
  return AtFinalTarget() ? _target : _intermediate[_targetIndex];
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetCurrentIntermediateTarget() const {
  std::lock_guard lock(_mutex);
  // Returns the waypoint while it lies before the target of the stretch, else that target:
  // waypoint 1 and target 3 give entry 1, waypoint 4 and target 3 give entry 3. On the last
  // stretch the final target is returned even if waypoints are still ahead.
  return _targetIndex == 0 || AtFinalTarget() ? _target
                                              : _intermediate[std::min(_waypointIndex, _targetIndex)];
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetIntermediatePosition() const {
  std::lock_guard lock(_mutex);
  return HasWaypoint() ? _intermediate[_waypointIndex] : nullptr;
}

void QORPolyPPDefinition::GotoNextIntermediatePosition(const QORPolyPPPosition* passed) {
  std::lock_guard lock(_mutex);
  // Two threads may report the same waypoint. The comparison lets the first report count and
  // ignores the second, which would otherwise skip a waypoint. A null `passed` steps on without
  // this check.
  if (HasWaypoint() && (!passed || _intermediate[_waypointIndex] == passed)) ++_waypointIndex;
}

bool QORPolyPPDefinition::Guide::Contains(const QORMathPoint& anchor) const {
  // Distances are compared as squares, which saves the root. The tube has round ends, since the
  // distance is that to the segment.
  return QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(anchor, {from, to}) <= radius * radius;
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetGuidingPathAnchorConfiguration() const {
  if (_planner) return _planner->ConvertToPP(_anchor);
  std::cerr << "[ERROR] GetGuidingPathAnchor Planner notr set with SetGuidingPathPlanner  cannot convert \n";
  return {};
}

HRESULT QORPolyPPDefinition::AddGuidingPath(const QORMathTransformation& start,
                                            const QORMathTransformation& end, double radius,
                                            const QORPolyPPGuidingPlanner* planner) {
  // The first guide may bring the planner along; later ones have to use the same one, because
  // `_planner` converts the configurations for all guides.
  if (_planner && _planner != planner) {
    std::cerr << "[ERROR] AddGuidingPath Planner != from the planner set with SetGuidingPathPlanner  is "
                 "invalid\n";
    return E_FAIL;
  }
  if (!planner) return E_FAIL;
  const QORPolyPPPositionPtr from = planner->Convert(start), to = planner->Convert(end);
  // The first three coordinates are taken as a position below, hence the least dimension of 3.
  if (!from || !to || to->Dimension() < 3 || !from->IsFinite() || !to->IsFinite() || std::isnan(radius))
    return E_FAIL;
  if (_start && !Fits(to)) return E_FAIL;
  _planner = planner;
  QORMathBox limits({(*from)[0], (*from)[1], (*from)[2]}, {(*to)[0], (*to)[1], (*to)[2]});
  limits.Inflate(planner->GetSteeringDistance());
  const QORMathPoint origin;
  // `from` and `to` are the places of the anchor at both ends, worked out once here. `Contains`
  // measures against them, not against the origins of the placements.
  _guides.push_back(
      {start, end, start * _anchor * origin, end * _anchor * origin, std::abs(radius), to, limits});
  return S_OK;
}

HRESULT QORPolyPPDefinition::GetGuidingPath(int index, QORMathTransformation& start,
                                            QORMathTransformation& end, double& radius) const {
  if (index < 0 || index >= GetNbGuidingPath()) return E_FAIL;
  start = _guides[index].start, end = _guides[index].end, radius = _guides[index].radius;
  return S_OK;
}

bool QORPolyPPDefinition::GetGuidingLimits(int index, QORMathPoint& low, QORMathPoint& high,
                                           double& radius) const {
  if (index < 0 || index >= GetNbGuidingPath()) return false;
  low = _guides[index].limits.GetLow(), high = _guides[index].limits.GetHigh(),
  radius = _guides[index].radius;
  return true;
}

HRESULT QORPolyPPDefinition::GetPreferedRadius(double& smallest, double& largest, double& usual,
                                               const QORPolyPPGuidingPlanner* planner) const {
  return planner ? planner->GetPreferedRadius(smallest, largest, usual) : E_FAIL;
}

int QORPolyPPDefinition::GetCurrentGuidingPath() const {
  std::lock_guard lock(_mutex);
  return _currentGuide;
}

void QORPolyPPDefinition::ResetGuidintPath() {
  std::lock_guard lock(_mutex);
  _currentGuide = _guides.empty() ? -1 : 0;
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetCurrentGuidingPathTarget(int& index) const {
  index = GetCurrentGuidingPath();
  return index >= 0 ? _guides[index].target : nullptr;
}

bool QORPolyPPDefinition::GoNextGuidingPath(int index) {
  if (!HasGuidingPath(index)) return false;
  std::lock_guard lock(_mutex);
  // The index never goes back here: if a thread reports guide 1 while guide 3 is current, the
  // maximum of 3 and 2 leaves it at 3.
  _currentGuide = std::max(_currentGuide, index + 1);
  return true;
}

/// Whether the anchor is in this tube and in the next one.
bool QORPolyPPDefinition::IsInOverlap(const QORMathTransformation& placement, int index) const {
  const QORMathPoint anchor = placement * _anchor * QORMathPoint();
  return _guides[index].Contains(anchor) && _guides[index + 1].Contains(anchor);
}

bool QORPolyPPDefinition::IsOnCurrentTargetGuidingPath(const QORPolyPPPosition& configuration) const {
  const int current = GetCurrentGuidingPath();
  return _planner && current >= 0 && HasGuidingPath(current) &&
         IsInOverlap(_planner->Convert(configuration), current);
}

// A caller without a guide, or with one that others have already left, may change wherever it is.
// One that would move the shared index on has to be in the overlap of both tubes.
bool QORPolyPPDefinition::TestChangeLimits(const QORMathTransformation& placement, int index) const {
  return !_guides.empty() && HasGuidingPath(index) &&
         (index < 0 || index < GetCurrentGuidingPath() || IsInOverlap(placement, index));
}

bool QORPolyPPDefinition::ChangeLimits(const QORMathTransformation& placement, int& index, QORMathPoint& low,
                                       QORMathPoint& high, double& radius, bool throttled) {
  constexpr int MostPutOff = 10;
  // Tested before locking, because `GetCurrentGuidingPath` takes the same mutex. Another thread
  // may move on in between, so `index` is compared with `_currentGuide` once more under the lock.
  if (!TestChangeLimits(placement, index)) return false;
  std::lock_guard lock(_mutex);
  if (index < 0) {
    _currentGuide = std::max(_currentGuide, 0);
  } else if (index >= _currentGuide) {
    // Ten throttled changes in a row are refused, with the counter going from 0 to 9; the eleventh
    // passes and sets it back to 0.
    if (throttled && _changesPutOff++ < MostPutOff) return false;
    _changesPutOff = 0;
    _currentGuide = index + 1;
  }
  // A caller that lags behind takes over the shared index: with 0 against a current 2 it continues
  // with 2.
  index = _currentGuide;
  return GetGuidingLimits(index, low, high, radius);
}

HRESULT QORPolyPPDefinition::InsertSegment(QORPolyPPPositionPtr a, QORPolyPPPositionPtr b,
                                           const zul::SharedPtr<QORPolyPPConfigurationChecker>& checker) {
  if (!Fits(a) || !Fits(b)) return E_FAIL;
  if (checker) {
    checker->SetDirectionInBiDirSearch(QORPolyPPConfigurationChecker::Forward);
    if (checker->TestConfigurations(*a, *b) >= QORPolyPPConfigurationChecker::Clash) return E_FAIL;
  }
  // The size before `push_back` is the number of the new segment. The raw pointers used as keys
  // stay valid because `_segments` holds both ends.
  _segmentsAt.insert({a.get(), _segments.size()});
  _segmentsAt.insert({b.get(), _segments.size()});
  _segments.push_back({std::move(a), std::move(b)});
  return S_OK;
}

// Finds segments by the identity of the configuration object, not by equal coordinates. Ends of
// segments that begin here come first, then the beginnings of those that end here, both in order
// of insertion. For A in (A,B), (C,A), (A,D) the answer is B, D, C.
std::vector<QORPolyPPPositionPtr> QORPolyPPDefinition::GetUserEdgeFrom(
    const QORPolyPPPositionPtr& configuration) const {
  std::vector<size_t> numbers;
  const auto [first, last] = _segmentsAt.equal_range(configuration.get());
  for (auto at = first; at != last; ++at) numbers.push_back(at->second);
  std::sort(numbers.begin(), numbers.end());
  // A segment from a configuration to itself is entered twice under one number.
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  std::vector<QORPolyPPPositionPtr> ends;
  for (const size_t number : numbers)
    if (_segments[number].first == configuration) ends.push_back(_segments[number].second);
  for (const size_t number : numbers)
    if (_segments[number].second == configuration) ends.push_back(_segments[number].first);
  return ends;
}

void QORPolyPPDefinition::RegisterObserver(zul::SharedPtr<QORPolyPPDefinitionObserver> observer) {
  if (!observer || std::find(_observers.begin(), _observers.end(), observer) != _observers.end()) return;
  // An observer that comes late is first told what is already there, then added to the list for
  // later changes.
  if (_start) observer->OnStart(_start.get());
  if (_target) observer->OnTarget(_target.get());
  for (int i = 0; const auto position = GetIntermediatePositionByIndex(i); ++i)
    if (position->GetType() == QORPolyPPPosition::IntermediatePosition)
      observer->OnBlackHole(position.get());
    else
      observer->OnIntermediateTarget(position.get());
  _observers.push_back(std::move(observer));
}
