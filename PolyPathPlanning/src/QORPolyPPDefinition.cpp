/*
 * Keeps what a path search is asked to do: a start, a target, the intermediate configurations on
 * the way, guiding paths and segments given by the user. Two indices into the intermediate list,
 * counted from 1, follow the progress: GetNextTarget moves on to the next target, and
 * GotoNextIntermediatePosition passes the positions before it. The mutex guards that list in the
 * methods that change or step through it, and the number of the current guide. Guides, segments
 * and observers are changed without it.
 */
#include "QORPolyPPDefinition.h"

#include <algorithm>
#include <iostream>

#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPTargetDefinitionStrict.h"

QORPolyPPDefinition::QORPolyPPDefinition(QORPolyPPPositionPtr start, QORPolyPPPositionPtr target)
    : _start(std::move(start)),
      _target(std::move(target)),
      _targetDefinition(zul::MakeShared<QORPolyPPTargetDefinitionStrict>(_target)) {}

QORPolyPPDefinition::QORPolyPPDefinition(QORPolyPPPositionPtr start,
                                         zul::SharedPtr<QORPolyPPTargetDefinitionBase> targetDefinition)
    : _start(std::move(start)), _targetDefinition(std::move(targetDefinition)) {
  if (!_start || !_targetDefinition) return;
  const auto targets = _targetDefinition->GetValidTargetFrom(*_start);
  // The first valid target is taken; if there is none, `_target` stays null.
  if (!targets.empty()) _target = targets.front();
}

HRESULT QORPolyPPDefinition::AppendIntermediateTarget(QORPolyPPPositionPtr configuration) {
  if (!configuration || !_start) return E_FAIL;
  if (configuration->GetType() != QORPolyPPPosition::IntermediateTarget &&
      configuration->GetType() != QORPolyPPPosition::IntermediatePosition)
    return E_FAIL;
  {
    // The lock ends before the observers are called, so that they can call methods here that take
    // it themselves.
    std::lock_guard lock(_mutex);
    _intermediate.Append(configuration);
  }
  for (const auto& observer : _observers) observer->OnIntermediateTarget(*configuration);
  return S_OK;
}

HRESULT QORPolyPPDefinition::InsertNewBlackHole(QORPolyPPPositionPtr configuration) {
  if (!configuration || configuration->GetType() != QORPolyPPPosition::IntermediatePosition) return E_FAIL;
  {
    std::lock_guard lock(_mutex);
    _intermediate.Insert(configuration, _waypointIndex);
    // The new position becomes the next one to pass and shifts the target behind it: with waypoint
    // 2 and target 3, the target moves to 4. An index of 0 means that no target was fetched yet,
    // and stays.
    if (_targetIndex > 0) ++_targetIndex;
  }
  for (const auto& observer : _observers) observer->OnBlackHole(*configuration);
  return S_OK;
}

void QORPolyPPDefinition::ReStart() {
  std::lock_guard lock(_mutex);
  _targetIndex = 0, _waypointIndex = 1, _currentGuide = -1;
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetNextTarget() {
  std::lock_guard lock(_mutex);
  if (AtFinalTarget()) return {};
  // For a list of position, position, target, the first call leaves the waypoint at 1 and the
  // target at 3. The second call runs off the end and returns the final target, and the third
  // returns null.
  _waypointIndex = ++_targetIndex;
  while (!AtFinalTarget() && _intermediate[_targetIndex]->GetType() != QORPolyPPPosition::IntermediateTarget)
    ++_targetIndex;
  return AtFinalTarget() ? _target : _intermediate[_targetIndex];
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetCurrentIntermediateTarget() const {
  std::lock_guard lock(_mutex);
  // Until the positions before an intermediate target are passed, the next of them is returned in
  // its place.
  return _targetIndex == 0 || AtFinalTarget() ? _target
                                              : _intermediate[std::min(_waypointIndex, _targetIndex)];
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetIntermediatePosition() const {
  std::lock_guard lock(_mutex);
  if (_waypointIndex >= _targetIndex || _waypointIndex > _intermediate.Size()) return {};
  return _intermediate[_waypointIndex];
}

void QORPolyPPDefinition::GotoNextIntermediatePosition(const QORPolyPPPosition& passed) {
  std::lock_guard lock(_mutex);
  if (_waypointIndex < _targetIndex && _waypointIndex <= _intermediate.Size() &&
      _intermediate[_waypointIndex] == &passed)
    ++_waypointIndex;
}

bool QORPolyPPDefinition::Guide::Contains(const QORMathPoint& anchor) const {
  return QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(anchor, {from, to}) <= radius * radius;
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetGuidingPathAnchorConfiguration() const {
  if (_planner) return _planner->ConvertToPP(_anchor);
  std::cerr << "[ERROR] GetGuidingPathAnchor Planner notr set with SetGuidingPathPlanner  cannot convert \n";
  return {};
}

HRESULT QORPolyPPDefinition::AddGuidingPath(const QORMathTransformation& start,
                                            const QORMathTransformation& end, double radius,
                                            const QORPPPositionTo3DConverterInterface& planner) {
  if (_planner && _planner != &planner) {
    std::cerr << "[ERROR] AddGuidingPath Planner != from the planner set with SetGuidingPathPlanner  is "
                 "invalid\n";
    return E_FAIL;
  }
  const QORPolyPPPositionPtr target = planner.ConvertToPP(end);
  if (!target || target->Dimension() < 3) return E_FAIL;
  // Set only after the checks, so a failed call doesn't fix the planner. It is kept as a pointer
  // and has to outlive this definition's use of it.
  _planner = &planner;
  const QORMathPoint origin;
  // The ends of the anchor's way are worked out with the anchor as it is now; a later change to it
  // doesn't reach guides already added.
  _guides.push_back({start, end, start * _anchor * origin, end * _anchor * origin, radius, target});
  return S_OK;
}

HRESULT QORPolyPPDefinition::GetGuidingPath(int index, QORMathTransformation& start,
                                            QORMathTransformation& end, double& radius) const {
  if (index < 0 || index >= GetNbGuidingPath()) return E_FAIL;
  start = _guides[index].start, end = _guides[index].end, radius = _guides[index].radius;
  return S_OK;
}

int QORPolyPPDefinition::GetCurrentGuidingPath() const {
  std::lock_guard lock(_mutex);
  return _currentGuide;
}

// AdvanceGuidingPath does nothing while the number is -1, as it is after ReStart, so this has to
// be called to start following the guides.
void QORPolyPPDefinition::ResetGuidingPath() {
  std::lock_guard lock(_mutex);
  _currentGuide = _guides.empty() ? -1 : 0;
}

void QORPolyPPDefinition::AdvanceGuidingPath(const QORPolyPPPosition& configuration) {
  const int current = GetCurrentGuidingPath();
  if (current < 0 || current + 1 >= GetNbGuidingPath()) return;
  const QORMathPoint anchor = _planner->ConvertTo3D(configuration) * _anchor * QORMathPoint();
  // The anchor must be where both pipes overlap, so it can't leave the current guide before it is
  // inside the next.
  if (!_guides[current].Contains(anchor) || !_guides[current + 1].Contains(anchor)) return;
  std::lock_guard lock(_mutex);
  // Another thread may have advanced since `current` was read. If it was 1 and is 3 by now, the
  // larger of 3 and 2 keeps the progress.
  _currentGuide = std::max(_currentGuide, current + 1);
}

QORPolyPPPositionPtr QORPolyPPDefinition::GetCurrentGuidingPathTarget() const {
  const int current = GetCurrentGuidingPath();
  // The last guide gives null, since no further guide follows its end.
  return current >= 0 && current + 1 < GetNbGuidingPath() ? _guides[current].target : nullptr;
}

HRESULT QORPolyPPDefinition::InsertSegment(QORPolyPPPositionPtr a, QORPolyPPPositionPtr b,
                                           QORPolyPPConfigurationChecker* checker) {
  if (!a || !b) return E_FAIL;
  // This tests only what lies between the ends; the ends themselves are up to the caller.
  if (checker && checker->TestConfigurations(*a, *b) >= QORPolyPPConfigurationChecker::Clash) return E_FAIL;
  // The size before the append is the number of the new segment. Both entries must be made before
  // the pointers are moved away below.
  _segmentsAt.insert({a.get(), _segments.size()});
  _segmentsAt.insert({b.get(), _segments.size()});
  _segments.push_back({std::move(a), std::move(b)});
  return S_OK;
}

std::vector<QORPolyPPPositionPtr> QORPolyPPDefinition::GetUserEdgeFrom(
    const QORPolyPPPosition& configuration) const {
  std::vector<size_t> numbers;
  const auto [first, last] = _segmentsAt.equal_range(&configuration);
  for (auto at = first; at != last; ++at) numbers.push_back(at->second);
  // Sorting returns the ends in the order in which their segments were inserted, whatever order
  // the map has.
  std::sort(numbers.begin(), numbers.end());
  std::vector<QORPolyPPPositionPtr> ends;
  for (const size_t number : numbers) {
    const auto& [a, b] = _segments[number];
    // Segments work in both directions: after inserting (p, q) and (r, p), asking for p gives q
    // and r. Configurations are matched by address, not by their coordinates.
    ends.push_back(a == &configuration ? b : a);
  }
  return ends;
}

void QORPolyPPDefinition::RegisterObserver(zul::SharedPtr<QORPolyPPDefinitionObserver> observer) {
  if (!observer) return;
  // A late observer first hears of everything set so far, so it ends up knowing the same as one
  // registered earlier.
  if (_start) observer->OnStart(*_start);
  if (_target) observer->OnTarget(*_target);
  for (const auto& position : _intermediate)
    if (position->GetType() == QORPolyPPPosition::IntermediatePosition)
      observer->OnBlackHole(*position);
    else
      observer->OnIntermediateTarget(*position);
  _observers.push_back(std::move(observer));
}
