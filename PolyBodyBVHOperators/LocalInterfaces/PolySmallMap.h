#pragma once

#include <optional>
#include <unordered_map>

namespace Poly {

/// Values by the address of something. The first `InlineCount` lie inside the map and are found by looking at
/// them in turn, so that a few cost no allocation. Values stay where they are.
template <class Key, class Value, std::size_t InlineCount>
class SmallMap {
 public:
  /// The value of the key. A new one is handed to `fill(value)` first.
  template <class Fill>
  Value& Get(const Key& key, const Fill& fill) {
    for (std::size_t i = 0; i < _size; ++i)
      if (_keys[i] == &key) return *_values[i];
    if (_size < InlineCount) {
      Value& value = _values[_size].emplace();
      fill(value);
      _keys[_size++] = &key;
      return value;
    }
    const auto [place, isNew] = _rest.try_emplace(&key);
    if (isNew) fill(place->second);
    return place->second;
  }

 private:
  std::size_t _size = 0;
  const Key* _keys[InlineCount];
  std::optional<Value> _values[InlineCount];
  std::unordered_map<const Key*, Value> _rest;
};

}  // namespace Poly
