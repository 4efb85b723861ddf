#pragma once

#include <algorithm>
#include <bit>
#include <memory>
#include <utility>
#include <vector>

/// A growing store that takes its memory block by block, so that its items stay where they are while others
/// come. Positions count from 0. A store that never held anything has no memory.
template <class T>
class QORPolyBuckets {
 public:
  /// A block takes as many items as the next power of two.
  explicit QORPolyBuckets(int itemsOfBlock = 128)
      : _log2OfBlock(std::bit_width(static_cast<unsigned>(std::max(itemsOfBlock, 1) - 1))) {}
  QORPolyBuckets(QORPolyBuckets&& other) noexcept
      : _log2OfBlock(other._log2OfBlock),
        _size(std::exchange(other._size, 0)),
        _blocks(std::move(other._blocks)) {}
  QORPolyBuckets& operator=(QORPolyBuckets&& other) noexcept {
    std::swap(_log2OfBlock, other._log2OfBlock);
    std::swap(_size, other._size);
    _blocks.swap(other._blocks);
    return *this;
  }

  int Size() const { return _size; }
  bool IsEmpty() const { return _size == 0; }
  T& operator[](int position) { return _blocks[position >> _log2OfBlock][position & GetMask()]; }
  const T& operator[](int position) const { return _blocks[position >> _log2OfBlock][position & GetMask()]; }

  void Append(T item) {
    if (_size >> _log2OfBlock == static_cast<int>(_blocks.size()))
      _blocks.push_back(std::make_unique<T[]>(GetMask() + 1));
    (*this)[_size++] = std::move(item);
  }
  /// Keeps the memory.
  void RemoveAll() {
    while (_size > 0) (*this)[--_size] = T();
  }

 private:
  int GetMask() const { return (1 << _log2OfBlock) - 1; }

  int _log2OfBlock, _size = 0;
  std::vector<std::unique_ptr<T[]>> _blocks;
};
