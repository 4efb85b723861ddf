#pragma once

#include <map>
#include <optional>
#include <vector>

#include "QORPolyBodyRayCastingIntersection.h"

/// The results of many rays, by their numbers from 0.
class QOR_EXPORT QORPolyBodyRayCastingIntersections {
 public:
  using Result = QORPolyBodyRayCastingIntersection;

  QORPolyBodyRayCastingIntersections() = default;
  /// One for each ray; those without hits do not count.
  explicit QORPolyBodyRayCastingIntersections(std::vector<Result> results);

  /// One more than the largest number that has a result or was added.
  int GetNbOfRays() const { return _nbRays; }
  /// Null for a ray that hits nothing. It stays the collection's.
  Result* Get(int rayId);
  const Result* Get(int rayId) const {
    return const_cast<QORPolyBodyRayCastingIntersections*>(this)->Get(rayId);
  }

  /// In place of the result that the ray has; without one the ray only counts. Numbers below 0, and the
  /// largest of all, are ignored.
  void AddIntersection(int rayId, std::optional<Result> result);
  /// Moves all results of the other collection, which may be null, into this one.
  void Absorb(QORPolyBodyRayCastingIntersections* other);
  /// Hands over the only result and empties the collection. With none or several it gives nothing and stays
  /// as it is.
  std::optional<Result> GetFirst();

 private:
  std::vector<int> GetRayIds() const;  ///< of those that have a result

  std::vector<Result> _cast;     ///< by number
  std::map<int, Result> _added;  ///< later; their numbers may lie far apart
  int _nbRays = 0;
};
