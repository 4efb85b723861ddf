#pragma once

#include "QORPolyPolygon2D.h"

/// The faces of a polygon by number, all or only those that are no holes; null at the end.
class QORPolyFaceIter2D {
 public:
  explicit QORPolyFaceIter2D(const QORPolyPolygon2D& polygon, bool withoutHoles = false)
      : _polygon(&polygon), _withoutHoles(withoutHoles) {
    Begin();
  }

  void Begin() { _number = 0, ++*this; }
  bool End() const { return _number > _polygon->GetMaxFaceIndex(); }
  QORPolyFace2D* operator*() const { return _polygon->GetFace(_number); }
  QORPolyFaceIter2D& operator++() {
    do ++_number;
    while (!End() && !IsWanted(**this));
    return *this;
  }

 private:
  bool IsWanted(const QORPolyFace2D* face) const { return face && !(_withoutHoles && face->isHole); }

  const QORPolyPolygon2D* _polygon;
  int _number = 0;
  bool _withoutHoles;
};
