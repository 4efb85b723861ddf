#pragma once

#include "PolyExactCoordinateCache.h"
#include "PolyExactPoint.h"

namespace Poly::Exact {

/// A point of the given kind that computes each form of its coordinates once, at the first request. It is
/// made from an uncached point or from the same arguments. The approximation is not kept, nor are the exact
/// coordinates for its sake: it is asked once, of every point of a result.
template <class Uncached>
class CachingPoint final : public Uncached {
 public:
  template <class... Arguments>
  explicit CachingPoint(const Arguments&... arguments) : Uncached(arguments...) {
    this->_hasIntervalsAtHand = true;
  }

  ExactCoordinates GetExactCoordinates() const override {
    return _cache.GetExact([this] { return Uncached::GetExactCoordinates(); });
  }
  FilteredCoordinates GetFilteredCoordinates() const override {
    return _cache.GetFiltered([this] { return Uncached::GetFilteredCoordinates(); });
  }
  IntervalCoordinates GetIntervalCoordinates() const override {
    return _cache.GetInterval([this] { return Uncached::GetIntervalCoordinates(); });
  }

 private:
  mutable CoordinateCache _cache;
};

}  // namespace Poly::Exact
