#pragma once

#include <vector>

#include "PolyForEachRange.h"
#include "PolyLargeArray.h"

/// Parallel loops over all points or triangles of a mesh, with little work for each.
namespace Poly {

inline constexpr std::size_t IndexGrain = 4096;

template <class Body>
void ForEachIndex(std::size_t count, ThreadMode mode, const Body& body) {
  ForEachRange(
      count, IndexGrain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t i = begin; i < end; ++i) body(static_cast<int>(i));
      },
      mode);
}

/// What `body(i, found)` appends to `found` for each index, in the order of the indices.
template <class T, class Body>
std::vector<T> Gather(std::size_t count, ThreadMode mode, const Body& body) {
  std::vector<std::vector<T>> parts((count + IndexGrain - 1) / IndexGrain);
  ForEachRange(
      count, IndexGrain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        std::vector<T> found;
        for (std::size_t i = begin; i < end; ++i) body(static_cast<int>(i), found);
        parts[begin / IndexGrain] = std::move(found);
      },
      mode);
  std::size_t size = 0;
  for (const std::vector<T>& part : parts) size += part.size();
  std::vector<T> all;
  ReserveLarge(all, size, mode);
  for (const std::vector<T>& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

/// The indices that pass a test, ascending.
template <class Test>
std::vector<int> Select(std::size_t count, ThreadMode mode, const Test& passes) {
  return Gather<int>(count, mode, [&](int i, std::vector<int>& found) {
    if (passes(i)) found.push_back(i);
  });
}

}  // namespace Poly
