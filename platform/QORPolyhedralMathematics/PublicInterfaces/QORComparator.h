#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

/// Equality and hash of the keys of Poly::Set and Poly::Map: numbers, pointers and pairs of them. Anything
/// else brings a class of its own with these two operations.
template <class Key>
struct QORComparator {
  static bool Equal(const Key& a, const Key& b) { return a == b; }
  static std::size_t Hash(const Key& key) {
    if constexpr (std::is_pointer_v<Key>)
      return reinterpret_cast<std::uintptr_t>(key);
    else
      return static_cast<std::size_t>(key);
  }
};

template <class First, class Second>
struct QORComparator<std::pair<First, Second>> {
  using Key = std::pair<First, Second>;
  static bool Equal(const Key& a, const Key& b) { return a == b; }
  static std::size_t Hash(const Key& key) {
    return QORComparator<First>::Hash(key.first) * 0x9e3779b97f4a7c15u +
           QORComparator<Second>::Hash(key.second);
  }
};
