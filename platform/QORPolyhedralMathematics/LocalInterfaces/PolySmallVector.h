#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <type_traits>

namespace Poly {

/// A list of plain values that keeps its first `InlineCount` items inside itself, so that a short list costs
/// no allocation. Its operations mean what those of `std::vector` mean.
template <class T, std::size_t InlineCount>
class SmallVector {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  using value_type = T;

  SmallVector() {}
  SmallVector(const SmallVector& other) { *this = other; }
  SmallVector& operator=(const SmallVector& other) {
    if (this == &other) return *this;
    _size = 0;
    reserve(other._size);
    std::uninitialized_copy(other.begin(), other.end(), _items);
    _size = other._size;
    return *this;
  }
  ~SmallVector() { Free(); }

  std::size_t size() const { return _size; }
  bool empty() const { return _size == 0; }
  T* data() { return _items; }
  const T* data() const { return _items; }
  T* begin() { return _items; }
  T* end() { return _items + _size; }
  const T* begin() const { return _items; }
  const T* end() const { return _items + _size; }
  T& operator[](std::size_t position) { return _items[position]; }
  const T& operator[](std::size_t position) const { return _items[position]; }
  const T& front() const { return _items[0]; }
  const T& back() const { return _items[_size - 1]; }

  void clear() { _size = 0; }
  void pop_back() { --_size; }
  void push_back(T item) {
    if (_size == _capacity) reserve(2 * _capacity);
    std::construct_at(_items + _size++, item);
  }
  void reserve(std::size_t capacity) {
    if (capacity <= _capacity) return;
    T* const items = std::allocator<T>().allocate(capacity);
    std::uninitialized_copy(begin(), end(), items);
    Free();
    _items = items;
    _capacity = capacity;
  }

  /// A linear search, for lists that stay short.
  bool Contains(const T& item) const { return std::find(begin(), end(), item) != end(); }
  /// Appends the item unless the list holds it, and returns true if it was appended.
  bool AppendIfNew(const T& item) {
    if (Contains(item)) return false;
    push_back(item);
    return true;
  }

 private:
  void Free() {
    if (_items != _inline) std::allocator<T>().deallocate(_items, _capacity);
  }

  union {
    T _inline[InlineCount];  ///< left unconstructed until it is used
  };
  T* _items = _inline;
  std::size_t _size = 0;
  std::size_t _capacity = InlineCount;
};

}  // namespace Poly
