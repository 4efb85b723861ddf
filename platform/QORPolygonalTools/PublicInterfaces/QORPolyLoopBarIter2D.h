#pragma once

#include "QORPolyPolygon2D.h"

/// The bars of a loop in the sense of its walk, each with the vertex from which the loop runs along it; null
/// at the end. A bar that has the face on both sides comes twice.
class QORPolyLoopBarIter2D {
 public:
  explicit QORPolyLoopBarIter2D(const QORPolyLoop2D* loop) : _loop(loop) { Begin(); }

  void Begin() { _end = _loop->end; }
  bool End() const { return _end == 0; }
  QORPolyBar2D* operator*() const { return _loop->owner->GetBar(_end >> 1); }
  /// The vertex from which the loop runs along the present bar.
  QORPolyVertex2D* GetVertex() const {
    return _end ? _loop->owner->GetVertex((**this)->ends[_end & 1].vertex) : nullptr;
  }
  QORPolyLoopBarIter2D& operator++() {
    _end = (**this)->ends[~_end & 1].prev;
    if (_end == _loop->end) _end = 0;
    return *this;
  }

 private:
  const QORPolyLoop2D* _loop;
  int _end = 0;
};
