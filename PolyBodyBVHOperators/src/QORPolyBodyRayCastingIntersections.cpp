#include "QORPolyBodyRayCastingIntersections.h"

#include <algorithm>

QORPolyBodyRayCastingIntersection* QORPolyBodyRayCastingIntersections::Get(int rayId) const {
  const auto entry = std::ranges::lower_bound(_entries, rayId, {}, &Entry::rayId);
  return entry != _entries.end() && entry->rayId == rayId ? entry->result.get() : nullptr;
}

QORPolyBodyRayCastingIntersections::Result QORPolyBodyRayCastingIntersections::GetFirst() {
  if (_entries.size() != 1) return nullptr;
  Result result = std::move(_entries.front().result);
  _entries.clear();
  _nbRays = 0;
  return result;
}

void QORPolyBodyRayCastingIntersections::AddIntersection(int rayId, Result result) {
  if (rayId < 0) return;
  _nbRays = std::max(_nbRays, rayId + 1);
  if (!result) return;
  const auto place = _entries.empty() || _entries.back().rayId < rayId
                         ? _entries.end()
                         : std::ranges::lower_bound(_entries, rayId, {}, &Entry::rayId);
  if (place != _entries.end() && place->rayId == rayId)
    place->result = std::move(result);
  else
    _entries.insert(place, {rayId, std::move(result)});
}

void QORPolyBodyRayCastingIntersections::Absorb(QORPolyBodyRayCastingIntersections& other) {
  if (&other == this) return;
  AddIntersection(other._nbRays - 1, nullptr);
  for (Entry& entry : other._entries) AddIntersection(entry.rayId, std::move(entry.result));
  other._entries.clear();
  other._nbRays = 0;
}
