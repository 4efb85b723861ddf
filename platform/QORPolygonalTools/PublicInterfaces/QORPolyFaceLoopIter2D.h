#pragma once

#include "QORPolyPolygon2D.h"

/// The loops of a face, the outer one first; null at the end.
class QORPolyFaceLoopIter2D {
 public:
  explicit QORPolyFaceLoopIter2D(const QORPolyFace2D* face) : _face(face) { Begin(); }

  void Begin() { _number = _face->firstLoop; }
  bool End() const { return _number == 0; }
  QORPolyLoop2D* operator*() const { return _face->owner->GetLoop(_number); }
  QORPolyFaceLoopIter2D& operator++() {
    _number = (**this)->nextInFace;
    return *this;
  }

 private:
  const QORPolyFace2D* _face;
  int _number;
};
