/*
 * Keeps the bars between vertex pairs under numbers that start at 1, with a chained hash table to
 * find a number from its two vertices in either order. A number is its entry's position plus one,
 * and 0 means no bar or the end of a chain. Entries link to each other by number, so growth of the
 * entry list leaves the chains intact.
 */
#include "PolyOverlayBarTable.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include <algorithm>
#include <new>

namespace PolyOverlay {

std::size_t BarTable::GetBucket(int low, int high) const {
  // Bars with near numbers get near buckets, so that a walk over a mesh stays in the cache. Only whole blocks
  // of vertices are scattered, which keeps any pattern of numbers from filling one bucket.
  constexpr int blockBits = 5;
  constexpr std::uint64_t scatter = 0x9e3779b97f4a7c15u;
  const std::uint64_t block = static_cast<std::uint64_t>(low >> blockBits) * scatter >> 32;
  // The mask needs a power of two as the bucket count. With 8 buckets, the bar (3, 7) has block 0
  // and gets (0 + 6 + 7) & 7 = 5.
  return (block + 2 * static_cast<std::uint64_t>(low) + high) & (_buckets.size() - 1);
}

void BarTable::Link(int number) {
  Entry& entry = _entries[number - 1];
  if (entry.low) entry.nextInBucket = std::exchange(_buckets[GetBucket(entry.low, entry.high)], number);
}

int BarTable::Find(int a, int b) const {
  if (_buckets.empty()) return 0;
  const int low = std::min(a, b), high = std::max(a, b);
  int number = _buckets[GetBucket(low, high)];
  while (number && (_entries[number - 1].low != low || _entries[number - 1].high != high))
    number = _entries[number - 1].nextInBucket;
  return number;
}

int BarTable::FindOrAdd(int a, int b) {
  if (a <= 0 || b <= 0 || a == b) return 0;
  if (const int number = Find(a, b)) return number;
  const int number = static_cast<int>(_entries.size()) + 1;
  if (2 * _entries.size() >= _buckets.size()) {
    // The size goes 0, 8, 16, 32, at the first, fifth and ninth entry. Every bucket changes with
    // the mask, so all older entries are linked afresh.
    _buckets = std::vector<int>(std::max<std::size_t>(2 * _buckets.size(), 8));
    for (int older = 1; older < number; ++older) Link(older);
  }
  _entries.push_back({std::min(a, b), std::max(a, b)});
  Link(number);
  return number;
}

HRESULT BarTable::Remove(int number) {
  const Entry* const entry = Get(number);
  if (!entry) return S_FALSE;
  int* link = &_buckets[GetBucket(entry->low, entry->high)];
  while (*link != number) link = &_entries[*link - 1].nextInBucket;
  *link = entry->nextInBucket;
  // The slot stays behind blank, so the numbers of the other bars hold.
  _entries[number - 1] = Entry();
  return S_OK;
}

const BarTable::Entry* BarTable::Get(int number) const {
  // For 0 the unsigned subtraction wraps to the largest value, so one comparison rejects it too.
  const bool isInUse = static_cast<unsigned>(number) - 1 < _entries.size() && _entries[number - 1].low;
  return isInUse ? &_entries[number - 1] : nullptr;
}

bool BarTable::SetBar(int number, QORPolyOverlayBar* bar) {
  if (!Get(number)) return false;
  _entries[number - 1].bar = bar;
  return true;
}

std::vector<QORPolyOverlayBar*> BarTable::GetBars() const {
  std::vector<QORPolyOverlayBar*> bars;
  for (const Entry& entry : _entries)
    if (entry.bar) bars.push_back(entry.bar);
  return bars;
}

}  // namespace PolyOverlay
