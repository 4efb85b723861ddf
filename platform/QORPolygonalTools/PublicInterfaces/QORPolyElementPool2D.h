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
    for (int chunk = 0; chunk < _chunkCount; ++chunk) delete[] _chunks[chunk];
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
  /// Chunk k holds the places from 8 << k to (16 << k) - 1, place being number + 7.
  Element* Find(int number) const {
    const unsigned place = number + (FirstChunk - 1);
    return reinterpret_cast<Element*>(_origins[HighestBit(place)] + place * sizeof(Element));
  }
  void Grow() {
    const int size = FirstChunk << _chunkCount;
    Element* chunk = new Element[size];
    _chunks[_chunkCount++] = chunk;
    _origins[HighestBit(size)] = reinterpret_cast<std::uintptr_t>(chunk) - size * sizeof(Element);
    _capacity += size;
  }

  int _size = 0, _capacity = 0, _chunkCount = 0;
  Element* _chunks[28] = {};
  std::uintptr_t _origins[32] =
      {};  ///< by highest bit of the place: where place 0 would be, were the chunk that long
};
