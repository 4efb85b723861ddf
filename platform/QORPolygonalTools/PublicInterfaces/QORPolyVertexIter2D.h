#pragma once

#include "QORPolyPolygon2D.h"

/// The vertices of a polygon by number; null at the end. The present one may be removed meanwhile.
class QORPolyVertexIter2D {
 public:
  explicit QORPolyVertexIter2D(const QORPolyPolygon2D& polygon) : _polygon(&polygon) { Begin(); }

  void Begin() { _number = 0, ++*this; }
  bool End() const { return _number > _polygon->GetMaxVertexIndex(); }
  QORPolyVertex2D* operator*() const { return _polygon->GetVertex(_number); }
  QORPolyVertexIter2D& operator++() {
    do ++_number;
    while (!End() && !**this);
    return *this;
  }

 private:
  const QORPolyPolygon2D* _polygon;
  int _number = 0;
};
