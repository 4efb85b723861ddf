#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "PolyLargeArray.h"

namespace Poly {

/// Leaves new elements as the memory has them.
template <class T>
struct UnsetAllocator : std::allocator<T> {
  template <class Other>
  struct rebind {
    using other = UnsetAllocator<Other>;
  };
  template <class U>
  void construct(U*) {}
  template <class U, class... Values>
  void construct(U* place, Values&&... values) {
    std::construct_at(place, std::forward<Values>(values)...);
  }
};

/// A large array of plain data that all threads write next. One of them alone would have to clear it before
/// in a std::vector, which takes as long as all later work on it.
template <class T>
using UnsetArray = std::vector<T, UnsetAllocator<T>>;

template <class T>
UnsetArray<T> LargeUnsetArray(std::size_t size, ThreadMode mode) {
  UnsetArray<T> array;
  array.reserve(size);
  TouchPages(array.data(), size * sizeof(T), mode);
  array.resize(size);
  return array;
}

}  // namespace Poly
