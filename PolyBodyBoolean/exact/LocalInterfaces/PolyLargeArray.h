#pragma once

#include <cstddef>
#include <vector>

// The system hands out fresh memory page by page as it is first written. For the arrays of a large mesh, which
// one thread clears before all can work on them, that takes longer than the work unless the pages are large.

namespace Poly {

/// Only a hint; does nothing for small blocks and where the system has no large pages.
void PreferLargePages(void* block, std::size_t bytes);

template <class T>
void ReserveLarge(std::vector<T>& array, std::size_t size) {
  array.reserve(size);
  PreferLargePages(array.data(), size * sizeof(T));
}

template <class T>
std::vector<T> LargeArray(std::size_t size, const T& value = T()) {
  std::vector<T> array;
  ReserveLarge(array, size);
  array.resize(size, value);
  return array;
}

}  // namespace Poly
