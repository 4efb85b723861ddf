#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <climits>
#include <memory>
#include <mutex>
#include <new>
#include <vector>

namespace Poly {

/// An array that any number of threads may make longer while others use it. Its elements never move and start
/// with no value.
template <class T>
class SegmentedArray {
 public:
  int Size() const { return _size.load(std::memory_order_relaxed); }
  /// Adds so many elements at the end and returns the position of the first one.
  int Grow(int count) {
    const int first = _size.fetch_add(count, std::memory_order_relaxed);
    if (first < 0 || count > INT_MAX - BlockSize - first) throw std::bad_alloc();
    Reserve(first + count);
    return first;
  }
  /// Makes room for so many elements, which can be used from then on.
  void Reserve(int size) {
    if (size > _capacity.load(std::memory_order_acquire)) AddBlocks(size);
  }
  T& operator[](int i) const {
    const auto at = static_cast<unsigned>(i);
    return _directory.load(std::memory_order_acquire)[at / BlockSize][at % BlockSize];
  }

 private:
  /// Small enough for memory that was used before.
  static constexpr int BlockSize = std::bit_floor(65536 / sizeof(T));

  void AddBlocks(int size) {
    const std::lock_guard lock(_mutex);
    for (int capacity = _capacity.load(std::memory_order_relaxed); capacity < size;) {
      auto block = std::make_unique_for_overwrite<T[]>(BlockSize);
      if (_blocks.size() == _nbPlaces) {
        // Others may still read the old directory, so that stays.
        auto larger = std::make_unique<T*[]>(std::max<std::size_t>(16, 4 * _nbPlaces));
        std::ranges::transform(_blocks, larger.get(), [](const auto& old) { return old.get(); });
        _directories.push_back(std::move(larger));
        _directory.store(_directories.back().get(), std::memory_order_release);
        _nbPlaces = std::max<std::size_t>(16, 4 * _nbPlaces);
      }
      _blocks.push_back(std::move(block));
      _directories.back()[_blocks.size() - 1] = _blocks.back().get();
      _capacity.store(capacity += BlockSize, std::memory_order_release);
    }
  }

  std::atomic<int> _size = 0, _capacity = 0;
  std::atomic<T**> _directory = nullptr;  ///< the last one
  std::mutex _mutex;                      ///< for what follows
  std::vector<std::unique_ptr<T[]>> _blocks;
  std::vector<std::unique_ptr<T*[]>> _directories;
  std::size_t _nbPlaces = 0;  ///< in the last directory
};

}  // namespace Poly
