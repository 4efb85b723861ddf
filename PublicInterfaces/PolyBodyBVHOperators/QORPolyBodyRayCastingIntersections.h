#pragma once

#include <memory>
#include <vector>

#include "QORPolyBodyRayCastingIntersection.h"

/// The results of many rays, by their numbers. Rays without hits have none.
class QOR_EXPORT QORPolyBodyRayCastingIntersections {
 public:
  using Result = std::unique_ptr<QORPolyBodyRayCastingIntersection>;

  /// One more than the highest number that was added.
  int GetNbOfRays() const { return _nbRays; }
  /// Null when there is none.
  QORPolyBodyRayCastingIntersection* Get(int rayId) const;
  /// Hands over the only result there is; null, and nothing changes, when there are none or several.
  Result GetFirst();

  /// Cheapest in ascending number. Replaces the ray's former result; null only makes the number known, and a
  /// number below 0 is passed over.
  void AddIntersection(int rayId, Result result);
  /// Takes over all results of the other collection.
  void Absorb(QORPolyBodyRayCastingIntersections& other);

 private:
  struct Entry {
    int rayId;
    Result result;
  };
  std::vector<Entry> _entries;  ///< by ascending number
  int _nbRays = 0;
};
