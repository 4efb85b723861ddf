#pragma once

#include <cstddef>
#include <vector>

#include "PolyThreadMode.h"

// The system hands out fresh memory page by page as it is first written. For the arrays of a large mesh,
// which one thread clears before all can work on them, that takes longer than the work: so all threads write
// to the pages first.

namespace Poly {

/// For memory that holds no objects yet.
void TouchPages(void* block, std::size_t bytes, ThreadMode mode);

template <class T>
void ReserveLarge(std::vector<T>& array, std::size_t size, ThreadMode mode) {
  if (size <= array.capacity()) return;
  array.reserve(size);
  TouchPages(array.data() + array.size(), (size - array.size()) * sizeof(T), mode);
}

template <class T>
std::vector<T> LargeArray(std::size_t size, ThreadMode mode, const T& value = T()) {
  std::vector<T> array;
  ReserveLarge(array, size, mode);
  array.resize(size, value);
  return array;
}

}  // namespace Poly
