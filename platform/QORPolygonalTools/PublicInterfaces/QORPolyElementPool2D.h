#pragma once

#include <cstdint>

/// Elements numbered from 1, in chunks of 8, 16, 32 ...: addresses stay, a number finds its element at once,
/// and a cleared pool keeps its memory.
template <class Element>
class QORPolyElementPool2D {
 public:
  QORPolyElementPool2D() = default;
  QORPolyElementPool2D(const QORPolyElementPool2D&) = delete;
  QORPolyElementPool2D& operator=(const QORPolyElementPool2D&) = delete;
  ~QORPolyElementPool2D() {
    for (int size = FirstChunk; size <= _capacity; size *= 2) delete[] FindPlace(size);
  }

  int Size() const { return _size; }
  Element& operator[](int number) { return *Find(number); }
  const Element& operator[](int number) const { return *Find(number); }

  Element& Add() {
    if (_size == _capacity) Grow();
    Element& element = *Find(++_size);
    element = Element();
    element.index = _size;
    return element;
  }
  void Clear() { _size = 0; }

 private:
  static constexpr int FirstChunk = 8;

  static int HighestBit(unsigned place) { return 31 ^ __builtin_clz(place); }
  /// The chunk of size 2^k holds the places from 2^k on; an element's place is its number + 7.
  Element* FindPlace(unsigned place) const {
    return reinterpret_cast<Element*>(_origins[HighestBit(place)] + place * sizeof(Element));
  }
  Element* Find(int number) const { return FindPlace(number + (FirstChunk - 1)); }
  void Grow() {
    const int size = _capacity + FirstChunk;
    const auto chunk = reinterpret_cast<std::uintptr_t>(new Element[size]);
    _origins[HighestBit(size)] = chunk - size * sizeof(Element);
    _capacity += size;
  }

  int _size = 0, _capacity = 0;
  std::uintptr_t _origins[32] = {};  ///< for each chunk, where place 0 would be if it reached down so far
};
