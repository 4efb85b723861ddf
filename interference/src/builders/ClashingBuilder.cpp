/*
 * Gathers the signs of a clash for one couple of objects and makes the record from them.
 * BeginCouple clears the state, EndProcessPolyBodies adds inclusion and volume for the current
 * bodies and says whether more are needed, and MakeClash gives the record, or null without clash
 * and inclusion.
 */
#include "ClashingBuilder.h"

#include "IntersectionVolume.h"

namespace Poly::Interferences {

// The fields add up over all bodies of a couple, so anything left here would show up in the record
// of the next one.
void ClashingBuilder::BeginCouple() {
  _isClashFound = false;
  _inclusion = QORPolyClashInterf::NoInclusion;
  _segments.clear();
  for (auto& triangles : _interfering) triangles.RemoveAll();
  _intersection.Reset();
}

Answer ClashingBuilder::EndProcessPolyBodies() {
  if (const QORPolyClashInterf::InclusionStatus status = NoteInclusion();
      status != QORPolyClashInterf::NoInclusion) {
    _isClashFound = true;
    _inclusion = status;
  }
  if (_settings.volumes && (_isClashFound || IsInclusionFound())) {
    const auto [first, second] =
        AddIntersectionVolume(*_bodies[0], *_bodies[1], _configuration, _intersection);
    if (first || second) AddWarning(first, second);
  }
  // Whether a tree is included as a whole is only known after all its bodies.
  const bool mayBeIncluded = _settings.inclusion.isComplete && !IsNeitherInside();
  return IsSettled() && !mayBeIncluded ? Answer::Settled : Answer::Continue;
}

std::unique_ptr<QORPolyClashInterf> ClashingBuilder::MakeClash() {
  // The status for the whole trees replaces the one noted for single bodies.
  if (_settings.inclusion.isComplete) _inclusion = GetCompleteInclusion(_isClashFound);
  if (!_isClashFound && _inclusion == QORPolyClashInterf::NoInclusion) return nullptr;
  auto record = NewRecord<QORPolyClashInterf>();
  record->SetIsInclusionClash(_inclusion);
  for (const Segment& segment : _segments) record->AddIntersectionSegment(segment[0], segment[1]);
  record->SetIntersection(_intersection.get());
  if (_settings.fullResult) SetFullResult(*record, _interfering);
  return record;
}

}  // namespace Poly::Interferences
