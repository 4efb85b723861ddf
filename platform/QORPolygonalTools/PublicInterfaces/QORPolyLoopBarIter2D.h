#pragma once

#include "QORPolyPolygon2D.h"

/// The bars of a loop in the sense of its walk, each with the vertex from which the loop runs along it; null
/// at the end. A bar that has the face on both sides comes twice.
class QORPolyLoopBarIter2D {
 public:
  explicit QORPolyLoopBarIter2D(const QORPolyLoop2D* loop) : _loop(loop) { Begin(); }

  void Begin() { _end = _loop->end, _isLoneVertexDue = _loop->vertex != 0; }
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

  /// Hands out the present bar with its vertex and goes on. A lone vertex comes once, with a null bar; after
  /// the last one both are null and the answer is false.
  bool Next(QORPolyBar2D*& bar, QORPolyVertex2D*& vertex) {
    bar = End() ? nullptr : **this;
    vertex = _isLoneVertexDue ? _loop->owner->GetVertex(_loop->vertex) : GetVertex();
    _isLoneVertexDue = false;
    if (bar) ++*this;
    return vertex != nullptr;
  }

 private:
  const QORPolyLoop2D* _loop;
  int _end = 0;
  bool _isLoneVertexDue = false;
};
