/*
 * Keeps ray results by ray id in two stores: a vector from the cast, indexed by id, and _added for
 * results set later. Get looks in the vector first, so a replaced result has to be emptied there.
 */
#include "QORPolyBodyRayCastingIntersections.h"

#include <algorithm>
#include <climits>

// Empty results at the end are dropped: five rays with hits on 1 and 2 leave _nbRays at 3.
QORPolyBodyRayCastingIntersections::QORPolyBodyRayCastingIntersections(std::vector<Result> results)
    : _cast(std::move(results)) {
  while (!_cast.empty() && _cast.back().IsEmpty()) _cast.pop_back();
  _nbRays = static_cast<int>(_cast.size());
}

QORPolyBodyRayCastingIntersections::Result* QORPolyBodyRayCastingIntersections::Get(int rayId) {
  if (rayId >= 0 && rayId < std::ssize(_cast) && !_cast[rayId].IsEmpty()) return &_cast[rayId];
  const auto added = _added.find(rayId);
  return added == _added.end() ? nullptr : &added->second;
}

void QORPolyBodyRayCastingIntersections::AddIntersection(int rayId, std::optional<Result> result) {
  // INT_MAX is refused because rayId + 1 would overflow.
  if (rayId < 0 || rayId == INT_MAX) return;
  _nbRays = std::max(_nbRays, rayId + 1);
  // Without a result, the call still raises the ray count.
  if (!result) return;
  if (rayId < std::ssize(_cast)) _cast[rayId] = {};
  _added[rayId] = std::move(*result);
}

// Moves the results over, replacing those with the same id, and leaves the other object empty.
void QORPolyBodyRayCastingIntersections::Absorb(QORPolyBodyRayCastingIntersections* other) {
  if (!other || other == this) return;
  for (const int rayId : other->GetRayIds()) AddIntersection(rayId, std::move(*other->Get(rayId)));
  *other = {};
}

// Yields a result only if exactly one ray has one, and then empties this object.
std::optional<QORPolyBodyRayCastingIntersections::Result> QORPolyBodyRayCastingIntersections::GetFirst() {
  const std::vector<int> rayIds = GetRayIds();
  if (rayIds.size() != 1) return {};
  Result only = std::move(*Get(rayIds[0]));
  *this = {};
  return only;
}

std::vector<int> QORPolyBodyRayCastingIntersections::GetRayIds() const {
  std::vector<int> rayIds;
  for (int rayId = 0; rayId < std::ssize(_cast); ++rayId)
    if (!_cast[rayId].IsEmpty()) rayIds.push_back(rayId);
  for (const auto& [rayId, result] : _added) rayIds.push_back(rayId);
  return rayIds;
}
