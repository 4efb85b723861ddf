#pragma once

#include <vector>

#include "QORPolyBodyRayCastingIntersection.h"

/// The results of many rays, by their numbers from 0.
class QOR_EXPORT QORPolyBodyRayCastingIntersections {
 public:
  QORPolyBodyRayCastingIntersections() = default;
  explicit QORPolyBodyRayCastingIntersections(std::vector<QORPolyBodyRayCastingIntersection> results)
      : _results(std::move(results)) {
    while (!_results.empty() && _results.back().IsEmpty()) _results.pop_back();
  }

  /// One more than the number of the last ray that hits something.
  int GetNbOfRays() const { return static_cast<int>(_results.size()); }
  /// Null for a ray that hits nothing.
  QORPolyBodyRayCastingIntersection* Get(int rayId) {
    return rayId >= 0 && rayId < GetNbOfRays() && !_results[rayId].IsEmpty() ? &_results[rayId] : nullptr;
  }

 private:
  std::vector<QORPolyBodyRayCastingIntersection> _results;
};
