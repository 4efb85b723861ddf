/*
 * Stores computed coordinates so that several threads can share them without locks. Each `Keep`
 * offers its argument to the cache and returns it, so the caller has a result even if another
 * thread stored first. Filtered and exact forms go to heap blocks behind atomic pointers, the
 * intervals into a member guarded by a state.
 */
#include "PolyExactCoordinateCache.h"

#include <algorithm>
#include <memory>

namespace Poly::Exact {

namespace {

/// Leaves it in the place, unless another thread was faster.
template <class Pointer, class Owner>
void Publish(std::atomic<Pointer>& place, Owner made) {
  Pointer none = nullptr;
  // The release half makes the contents visible along with the pointer; a losing copy is freed by
  // its owner.
  if (place.compare_exchange_strong(none, made.get(), std::memory_order_acq_rel)) made.release();
}

}  // namespace

IntervalCoordinates CoordinateCache::Keep(const IntervalCoordinates& interval) {
  State state = Empty;
  // One thread wins the step from `Empty` and writes; the others return without waiting.
  if (_intervalState.compare_exchange_strong(state, BeingWritten, std::memory_order_relaxed)) {
    _interval = interval;
    _intervalState.store(Computed, std::memory_order_release);
  }
  return interval;
}

FilteredCoordinates CoordinateCache::Keep(const FilteredCoordinates& filtered) {
  Publish(_filtered, std::make_unique<FilteredCoordinates>(filtered));
  return filtered;
}

ExactCoordinates CoordinateCache::Keep(ExactCoordinates exact) {
  std::size_t size = 0;
  for (const Fraction& x : exact) size += 2 + x.numerator.digits.size() + x.denominator.digits.size();
  auto packed = std::make_unique_for_overwrite<std::uint64_t[]>(size);
  std::uint64_t* to = packed.get();
  for (const Fraction& x : exact)
    for (const QORExpFloatRingExtension* number : {&x.numerator, &x.denominator}) {
      // Exponent in the upper 32 bits, digit count from bit 2, sign + 2 below: exponent 0, one
      // digit and sign 1 give 7.
      const std::uint64_t count = number->digits.size();
      *to++ = static_cast<std::uint64_t>(number->exponent) << 32 | count << 2 | (number->sign + 2);
      to = std::copy_n(number->digits.data(), count, to);
    }
  Publish(_exact, std::move(packed));
  return exact;
}

ExactCoordinates CoordinateCache::Unpack(const std::uint64_t* from) {
  const auto next = [&from] {
    const std::uint64_t head = *from++, count = (head & 0xFFFFFFFF) >> 2;
    QORExpFloatRingExtension number(count, static_cast<int>(head & 3) - 2,
                                    static_cast<std::int32_t>(head >> 32));
    std::copy_n(from, count, number.digits.data());
    from += count;
    return number;
  };
  return {Fraction{next(), next()}, Fraction{next(), next()},
          Fraction{next(), next()}};  // braces keep this order
}

// No other thread may use the cache meanwhile, as blocks are deleted before their pointers are
// reset.
void CoordinateCache::Clear() {
  constexpr auto relaxed = std::memory_order_relaxed;
  delete _filtered.load(relaxed);
  delete[] _exact.load(relaxed);
  _filtered.store(nullptr, relaxed);
  _exact.store(nullptr, relaxed);
  _intervalState.store(Empty, relaxed);
}

}  // namespace Poly::Exact
