#pragma once

#include <vector>

#include "PolyForEachRange.h"
#include "PolyLargeArray.h"

/// Parallel loops over all points or triangles of a mesh, with little work for each.
namespace Poly {

inline constexpr std::size_t IndexGrain = 4096;
/// For a body that computes with points, and so takes a hundred times longer than one that copies numbers.
inline constexpr std::size_t GeometryGrain = 128;

template <class Body>
void ForEachIndex(std::size_t count, std::size_t grain, ThreadMode mode, const Body& body) {
  ForEachRange(
      count, grain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t i = begin; i < end; ++i) body(static_cast<int>(i));
      },
      mode);
}
template <class Body>
void ForEachIndex(std::size_t count, ThreadMode mode, const Body& body) {
  ForEachIndex(count, IndexGrain, mode, body);
}

/// What `body(i, found)` appends to `found` for each index, in the order of the indices.
template <class T, class Body>
std::vector<T> Gather(std::size_t count, std::size_t grain, ThreadMode mode, const Body& body) {
  std::vector<std::vector<T>> parts((count + grain - 1) / grain);
  ForEachRange(
      count, grain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        std::vector<T> found;
        for (std::size_t i = begin; i < end; ++i) body(static_cast<int>(i), found);
        parts[begin / grain] = std::move(found);
      },
      mode);
  std::size_t size = 0;
  for (const std::vector<T>& part : parts) size += part.size();
  std::vector<T> all;
  ReserveLarge(all, size, mode);
  for (const std::vector<T>& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}
template <class T, class Body>
std::vector<T> Gather(std::size_t count, ThreadMode mode, const Body& body) {
  return Gather<T>(count, IndexGrain, mode, body);
}

/// The indices that pass a test, ascending.
template <class Test>
std::vector<int> Select(std::size_t count, std::size_t grain, ThreadMode mode, const Test& passes) {
  return Gather<int>(count, grain, mode, [&](int i, std::vector<int>& found) {
    if (passes(i)) found.push_back(i);
  });
}
template <class Test>
std::vector<int> Select(std::size_t count, ThreadMode mode, const Test& passes) {
  return Select(count, IndexGrain, mode, passes);
}

/// Does two things at once, where more than one thread may work. Neither may hang on the other.
template <class First, class Second>
void DoBoth(ThreadMode mode, const First& first, const Second& second) {
  ForEachRange(
      2, 1, [&](std::size_t which, std::size_t, unsigned) { which == 0 ? first() : second(); }, mode);
}

}  // namespace Poly
