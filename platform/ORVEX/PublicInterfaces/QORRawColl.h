/*
 * Wraps a std::vector and subtracts 1 from a position on access, so position 1 is the vector's
 * element 0. Positions are not checked, so test a result of Locate for 0 before using it as an
 * index. Iteration runs over raw pointers, which growth of the list may invalidate.
 */
#pragma once

#include <algorithm>
#include <vector>

/// A growable list whose positions count from 1; position 0 means "not there".
template <class T>
class QORRawColl {
 public:
  QORRawColl() = default;
  explicit QORRawColl(int expected) { _items.reserve(expected > 0 ? expected : 0); }

  int Size() const { return static_cast<int>(_items.size()); }
  bool IsEmpty() const { return _items.empty(); }
  T& operator[](int position) { return _items[position - 1]; }
  const T& operator[](int position) const { return _items[position - 1]; }

  void Append(const T& item) { _items.push_back(item); }
  void Append(const QORRawColl& other) {
    // Appending a list of 2 to itself reads 2 and 2 here, grows to 4, then copies the first 2
    // behind them.
    const std::size_t size = _items.size(), count = other._items.size();  // the other may be this one
    _items.resize(size + count);
    // Iterators are taken only after the resize, which may move the items.
    std::copy_n(other._items.begin(), count, _items.begin() + size);
  }
  /// First position of the item at or after `from`, or 0.
  int Locate(const T& item, int from = 1) const {
    for (int position = from; position <= Size(); ++position)
      if (_items[position - 1] == item) return position;
    return 0;
  }
  // Later items move down by one position.
  void RemovePosition(int position) { _items.erase(_items.begin() + (position - 1)); }
  void RemoveAll() { _items.clear(); }  ///< keeps the memory
  void Resize(int size) { _items.resize(size); }
  void Reserve(int size) { _items.reserve(size); }

  T* begin() { return _items.data(); }
  T* end() { return _items.data() + _items.size(); }
  const T* begin() const { return _items.data(); }
  const T* end() const { return _items.data() + _items.size(); }

 private:
  std::vector<T> _items;
};

using QORRawCollint = QORRawColl<int>;
using QORRawColldouble = QORRawColl<double>;
using QORRawCollfloat = QORRawColl<float>;
using QORRawCollPV = QORRawColl<void*>;
