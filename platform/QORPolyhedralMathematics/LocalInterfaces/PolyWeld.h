#pragma once

#include <atomic>
#include <bit>
#include <vector>

#include "PolyIndexLoops.h"

namespace Poly {

/// Leaves each value once, in the order of first appearance, and tells for each where it went.
template <class T, class Hash>
std::vector<int> Weld(std::vector<T>& values, const Hash& hashOf, ThreadMode mode) {
  constexpr auto relaxed = std::memory_order_relaxed;

  // Equal values meet in the first slot on their way that is free or holds one of them, whoever comes first.
  // In the end the slot keeps the lowest.
  const std::size_t size = std::bit_ceil(2 * values.size() + 1);
  std::vector<int> table = LargeArray(size, mode, -1), where = LargeArray<int>(values.size(), mode);
  ForEachIndex(values.size(), mode,
               [&](int i) { where[i] = static_cast<int>(hashOf(values[i]) & (size - 1)); });
  ForEachIndex(values.size(), mode, [&](int i) {
    constexpr std::size_t Ahead = 16;  // the slots lie all over the memory
    if (i % IndexGrain + Ahead < IndexGrain && i + Ahead < values.size())
      __builtin_prefetch(&table[where[i + Ahead]], 1);
    for (std::size_t slot = where[i];; slot = (slot + 1) & (size - 1)) {
      std::atomic_ref entry(table[slot]);
      int held = entry.load(relaxed);
      if (held < 0 && entry.compare_exchange_strong(held, i, relaxed)) held = i;
      if (values[held] != values[i]) continue;
      while (i < held && !entry.compare_exchange_weak(held, i, relaxed)) {
      }
      where[i] = static_cast<int>(slot);
      return;
    }
  });
  ForEachIndex(values.size(), mode, [&](int i) { where[i] = table[where[i]]; });

  int count = 0;
  for (std::size_t i = 0; i < values.size(); ++i) {
    const bool isFirst = where[i] == static_cast<int>(i);
    if (isFirst) values[count] = values[i];
    where[i] = isFirst ? count++ : where[where[i]];
  }
  values.resize(count);
  return where;
}

}  // namespace Poly
