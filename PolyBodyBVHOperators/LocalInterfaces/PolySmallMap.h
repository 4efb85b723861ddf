#pragma once

#include <memory>
#include <unordered_map>

namespace Poly {

/// Values by the address of something. The first `InlineCount` lie inside the map and are found by looking at
/// them in turn, so that a few cost no allocation, and a map without values costs nothing. Values stay where
/// they are.
template <class Key, class Value, std::size_t InlineCount>
class SmallMap {
 public:
  SmallMap() {}
  SmallMap(const SmallMap&) = delete;
  SmallMap& operator=(const SmallMap&) = delete;
  ~SmallMap() {
    for (std::size_t i = 0; i < _size; ++i) std::destroy_at(&_places[i].value);
  }

  /// The value of the key. A new one is handed to `fill(value)` first.
  template <class Fill>
  Value& Get(const Key& key, const Fill& fill) {
    for (std::size_t i = 0; i < _size; ++i)
      if (_keys[i] == &key) return _places[i].value;
    if (_size < InlineCount) {
      Value* const value = new (&_places[_size].value) Value;
      _keys[_size++] = &key;
      fill(*value);
      return *value;
    }
    if (!_rest) _rest = std::make_unique<std::unordered_map<const Key*, Value>>();
    const auto [place, isNew] = _rest->try_emplace(&key);
    if (isNew) fill(place->second);
    return place->second;
  }

 private:
  union Place {
    Place() {}
    ~Place() {}
    Value value;
  };

  std::size_t _size = 0;
  const Key* _keys[InlineCount];
  Place _places[InlineCount];                                    ///< the first `_size` hold a value
  std::unique_ptr<std::unordered_map<const Key*, Value>> _rest;  ///< null while there are few
};

}  // namespace Poly
