#pragma once

#include <atomic>
#include <cstdint>

#include "PolyExactCoordinates.h"

namespace Poly::Exact {

/// Keeps each form of the coordinates of one point from its first request on. Threads that ask at the same
/// time all compute it, with the same result, and one of them leaves it here; nobody waits. A copy is empty.
///
/// There may be millions of points, and most are only ever asked for intervals: the other forms take memory
/// when they come.
class CoordinateCache {
 public:
  CoordinateCache() = default;
  CoordinateCache(const CoordinateCache&) {}
  CoordinateCache& operator=(const CoordinateCache&) {
    Clear();
    return *this;
  }
  ~CoordinateCache() { Clear(); }

  template <class Compute>
  IntervalCoordinates GetInterval(const Compute& compute) {
    return _intervalState.load(std::memory_order_acquire) == Computed ? _interval : Keep(compute());
  }
  template <class Compute>
  FilteredCoordinates GetFiltered(const Compute& compute) {
    const FilteredCoordinates* known = _filtered.load(std::memory_order_acquire);
    return known ? *known : Keep(compute());
  }
  template <class Compute>
  ExactCoordinates GetExact(const Compute& compute) {
    const std::uint64_t* known = _exact.load(std::memory_order_acquire);
    return known ? Unpack(known) : Keep(compute());
  }

 private:
  enum State : std::uint8_t { Empty, BeingWritten, Computed };

  /// These hand their argument on.
  IntervalCoordinates Keep(const IntervalCoordinates& interval);
  FilteredCoordinates Keep(const FilteredCoordinates& filtered);
  ExactCoordinates Keep(ExactCoordinates exact);
  static ExactCoordinates Unpack(const std::uint64_t* packed);
  void Clear();

  std::atomic<State> _intervalState = Empty;
  IntervalCoordinates _interval;
  std::atomic<const FilteredCoordinates*> _filtered = nullptr;
  /// For each of the six numbers a word with its exponent, size and sign, then its digits.
  std::atomic<const std::uint64_t*> _exact = nullptr;
};

}  // namespace Poly::Exact
