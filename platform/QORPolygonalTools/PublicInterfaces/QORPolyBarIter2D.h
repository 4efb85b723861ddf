#pragma once

#include "QORPolyPolygon2D.h"

/// The bars of a polygon by number; null at the end. The present one may be removed meanwhile.
class QORPolyBarIter2D {
 public:
  explicit QORPolyBarIter2D(const QORPolyPolygon2D& polygon) : _polygon(&polygon) { Begin(); }

  void Begin() { _number = 0, ++*this; }
  bool End() const { return _number > _polygon->GetMaxBarIndex(); }
  QORPolyBar2D* operator*() const { return _polygon->GetBar(_number); }
  QORPolyBarIter2D& operator++() {
    do ++_number;
    while (!End() && !**this);
    return *this;
  }

 private:
  const QORPolyPolygon2D* _polygon;
  int _number = 0;
};
