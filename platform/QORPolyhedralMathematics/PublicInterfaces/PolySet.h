#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <vector>

#include "QORComparator.h"
#include "QORResult.h"

namespace Poly {

/// A set that keeps its keys side by side in the order of their insertion, as positions 0 to Size()-1. Only
/// insertions and removals have a say in that order: a removal puts the last key into the hole.
template <class Key, class Comparator = QORComparator<Key>>
class Set {
 public:
  explicit Set(Comparator comparator = {}) : _comparator(std::move(comparator)) {}

  /// S_OK for a new key, S_FALSE for one that is present, which stays as it is. Either way `held`, when
  /// given, becomes the key in the set. Throws std::bad_alloc, with nothing changed.
  HRESULT Insert(const Key& key, const Key** held = nullptr) {
    const Key* present = Find(key);
    const HRESULT result = present ? S_FALSE : S_OK;
    if (!present) {
      if (2 * (_keys.size() + 1) > _slots.size()) Spread(2 * (_keys.size() + 1));
      _keys.push_back(key);
      _slots[Slot(key)] = Size();
      present = &_keys.back();
    }
    if (held) *held = present;
    return result;
  }

  /// S_FALSE when there is no such key.
  HRESULT Remove(const Key& key) {
    if (!Contains(key)) return S_FALSE;
    std::size_t hole = Slot(key);
    const std::uint32_t position = _slots[hole];
    _slots[Slot(_keys.back())] = position;
    _keys[position - 1] = std::move(_keys.back());
    _keys.pop_back();
    // What found its slot taken and went further may move up now.
    const std::size_t mask = _slots.size() - 1;
    for (std::size_t slot = (hole + 1) & mask; _slots[slot]; slot = (slot + 1) & mask) {
      const std::size_t home = Home(_keys[_slots[slot] - 1]);
      if (((slot - home) & mask) < ((slot - hole) & mask)) continue;
      _slots[hole] = _slots[slot];
      hole = slot;
    }
    _slots[hole] = 0;
    return S_OK;
  }

  /// The equal key in the set, or null.
  const Key* Find(const Key& key) const {
    if (_slots.empty()) return nullptr;
    const std::uint32_t position = _slots[Slot(key)];
    return position ? &_keys[position - 1] : nullptr;
  }
  bool Contains(const Key& key) const { return Find(key) != nullptr; }

  void Reserve(unsigned count) {
    _keys.reserve(count);
    if (2 * std::size_t{count} > _slots.size()) Spread(2 * std::size_t{count});
  }
  /// Keeps the memory. The cost follows the number of keys, not the largest size that the set ever had.
  void RemoveAll() {
    _slots.resize(std::min(_slots.size(), std::bit_ceil(4 * _keys.size() + 64)));
    _keys.clear();
    std::fill(_slots.begin(), _slots.end(), 0);
  }

  unsigned Size() const { return static_cast<unsigned>(_keys.size()); }
  bool IsEmpty() const { return _keys.empty(); }
  const Key& operator[](unsigned position) const { return _keys[position]; }
  const Key* begin() const { return _keys.data(); }
  const Key* end() const { return _keys.data() + _keys.size(); }

 private:
  std::size_t Home(const Key& key) const {
    return (_comparator.Hash(key) * 0x9e3779b97f4a7c15u) >> (64 - std::countr_zero(_slots.size()));
  }
  /// Where the key's position stands, or a free slot where it would.
  std::size_t Slot(const Key& key) const {
    const std::size_t mask = _slots.size() - 1;
    std::size_t slot = Home(key);
    while (_slots[slot] && !_comparator.Equal(_keys[_slots[slot] - 1], key)) slot = (slot + 1) & mask;
    return slot;
  }
  void Spread(std::size_t nbSlots) {
    std::vector<std::uint32_t>(std::bit_ceil(std::max<std::size_t>(nbSlots, 8))).swap(_slots);
    for (unsigned i = 0; i < Size(); ++i) _slots[Slot(_keys[i])] = i + 1;
  }

  std::vector<Key> _keys;
  std::vector<std::uint32_t> _slots;  ///< positions, counted from 1; 0 is free; at least half of them are
  [[no_unique_address]] Comparator _comparator;
};

}  // namespace Poly

using QORSetOfInt = Poly::Set<int>;
using QORSetOfPtr = Poly::Set<const void*>;
