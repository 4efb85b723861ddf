#pragma once

#include "PolySet.h"

namespace Poly {

/// A Poly::Set whose keys have values, in the same order.
template <class Key, class Value, class Comparator = QORComparator<Key>>
class Map {
 public:
  explicit Map(Comparator comparator = {}) : _keys(std::move(comparator)) {}

  /// S_FALSE for a key that is present: it keeps its value. Throws std::bad_alloc, with nothing changed.
  HRESULT Insert(const Key& key, Value value) {
    if (_values.size() == _values.capacity()) _values.reserve(2 * _values.size() + 8);
    const HRESULT result = _keys.Insert(key);
    if (result == S_OK) _values.push_back(std::move(value));
    return result;
  }
  /// Inserts the key or replaces its value.
  HRESULT Update(const Key& key, Value value) {
    Value* const held = Find(key);
    if (!held) return Insert(key, std::move(value));
    *held = std::move(value);
    return S_OK;
  }
  /// S_FALSE when there is no such key. The last one takes the place of the removed one.
  HRESULT Remove(const Key& key) {
    Value* value = Find(key);
    if (!value) return S_FALSE;
    *value = std::move(_values.back());
    _values.pop_back();
    return _keys.Remove(key);
  }

  /// The key's value, or null.
  const Value* Find(const Key& key) const {
    const Key* held = _keys.Find(key);
    return held ? &_values[held - _keys.begin()] : nullptr;
  }
  Value* Find(const Key& key) { return const_cast<Value*>(std::as_const(*this).Find(key)); }
  /// Writes the value; false, and nothing written, when there is no such key.
  bool Locate(const Key& key, Value& value) const {
    const Value* found = Find(key);
    if (found) value = *found;
    return found != nullptr;
  }
  bool Contains(const Key& key) const { return _keys.Contains(key); }

  void RemoveAll() { _keys.RemoveAll(), _values.clear(); }
  unsigned Size() const { return _keys.Size(); }
  bool IsEmpty() const { return _keys.IsEmpty(); }
  const Key& GetKey(unsigned position) const { return _keys[position]; }
  const Value& GetValue(unsigned position) const { return _values[position]; }
  Value& GetValue(unsigned position) { return _values[position]; }

 private:
  Set<Key, Comparator> _keys;
  std::vector<Value> _values;
};

}  // namespace Poly

using QORMapOfIntToInt = Poly::Map<int, int>;
using QORMapOfIntToPtr = Poly::Map<int, void*>;
using QORMapOfPtrToInt = Poly::Map<const void*, int>;
using QORMapOfPtrToPtr = Poly::Map<const void*, void*>;
using QORMapOfIntIntToInt = Poly::Map<std::pair<int, int>, int>;
