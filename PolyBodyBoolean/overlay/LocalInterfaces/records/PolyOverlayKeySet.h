#pragma once

#include <array>

#include "PolyOverlayKeys.h"
#include "PolySet.h"

namespace PolyOverlay {

/// A set of keys (Tip, Bar, Triangle), of records or of cells (by pointer), or of numbers. The keys lie side
/// by side in the order of their insertion, except that a removal puts the last key into the hole; so the
/// order never depends on addresses. A loop over positions may insert as it goes, which makes the set a
/// queue.
///
/// Most sets are short-lived and small: up to `NbInlineKeys` keys need no allocation. Pointers into the set
/// end with the next insertion or removal.
template <class Key>
class KeySet {
 public:
  static constexpr unsigned NbInlineKeys = 16;

  /// Returns S_OK for a new key and S_FALSE for one that is present. `held`, when given, then points to the
  /// key in the set.
  HRESULT Insert(const Key& key, const Key** held = nullptr) {
    if (!_many.IsEmpty()) return _many.Insert(key, held);
    if (const Key* present = Find(key)) {
      if (held) *held = present;
      return S_FALSE;
    }
    if (_nbFew == NbInlineKeys) {
      _many.Reserve(4 * NbInlineKeys);
      for (const Key& inlineKey : _few) _many.Insert(inlineKey);
      _nbFew = 0;
      return _many.Insert(key, held);
    }
    if (held) *held = &_few[_nbFew];
    _few[_nbFew++] = key;
    return S_OK;
  }

  /// Returns S_FALSE when there is no such key.
  HRESULT Remove(const Key& key) {
    if (!_many.IsEmpty()) return _many.Remove(Key(key));
    const Key* present = Find(key);
    if (!present) return S_FALSE;
    _few[present - _few.data()] = _few[--_nbFew];
    return S_OK;
  }

  /// Returns the equal key in the set, or null.
  const Key* Find(const Key& key) const {
    if (!_many.IsEmpty()) return _many.Find(key);
    for (unsigned i = 0; i < _nbFew; ++i)
      if (_few[i] == key) return &_few[i];
    return nullptr;
  }
  bool Contains(const Key& key) const { return Find(key) != nullptr; }

  /// Makes room for `count` keys in all.
  void Reserve(unsigned count) {
    if (count > NbInlineKeys) _many.Reserve(count);
  }
  /// Keeps the memory.
  void RemoveAll() {
    _nbFew = 0;
    if (!_many.IsEmpty()) _many.RemoveAll();
  }

  /// Writes the key at position 0. Returns S_FALSE when the set is empty.
  HRESULT GetOneElement(Key& key) const {
    if (IsEmpty()) return S_FALSE;
    key = *begin();
    return S_OK;
  }

  unsigned Size() const { return _nbFew + _many.Size(); }
  bool IsEmpty() const { return Size() == 0; }
  const Key& operator[](unsigned position) const { return begin()[position]; }
  const Key* begin() const { return _many.IsEmpty() ? _few.data() : _many.begin(); }
  const Key* end() const { return begin() + Size(); }

 private:
  // The keys are in one of the two, never in both.
  std::array<Key, NbInlineKeys> _few{};
  unsigned _nbFew = 0;
  Poly::Set<Key> _many;
};

}  // namespace PolyOverlay
