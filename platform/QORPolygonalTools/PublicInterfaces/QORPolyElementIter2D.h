#pragma once

#include "QORPolyPolygon2D.h"

/// The elements of one kind by number; null at the end. The present one may be removed meanwhile.
template <auto GetElement, auto GetMaxIndex>
class QORPolyElementIter2D {
 public:
  explicit QORPolyElementIter2D(const QORPolyPolygon2D& polygon) : _polygon(&polygon) { Begin(); }

  void Begin() { _number = 0, ++*this; }
  bool End() const { return _number > (_polygon->*GetMaxIndex)(); }
  auto* operator*() const { return (_polygon->*GetElement)(_number); }
  QORPolyElementIter2D& operator++() {
    do ++_number;
    while (!End() && !**this);
    return *this;
  }

 private:
  const QORPolyPolygon2D* _polygon;
  int _number = 0;
};
