#pragma once

#include <bit>
#include <utility>

/// Elements numbered from 1, in chunks of 8, 16, 32 ...: addresses stay, a number finds its element at once,
/// and a cleared pool keeps its memory.
template <class Element>
class QORPolyElementPool2D {
 public:
  QORPolyElementPool2D() = default;
  QORPolyElementPool2D(const QORPolyElementPool2D& other) : QORPolyElementPool2D() {
    for (int number = 1; number <= other._size; ++number) Add() = other[number];
  }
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
  static constexpr unsigned FirstChunk = 8;

  Element* Find(int number) const {
    const unsigned place = number + (FirstChunk - 1);
    const unsigned top = std::bit_floor(place);
    return _chunks[std::bit_width(place) - std::bit_width(FirstChunk)] + (place - top);
  }
  void Grow() {
    const int size = static_cast<int>(FirstChunk) << _chunkCount;
    _chunks[_chunkCount] = new Element[size];
    ++_chunkCount;
    _capacity += size;
  }

  int _size = 0, _capacity = 0, _chunkCount = 0;
  Element* _chunks[28] = {};
};
