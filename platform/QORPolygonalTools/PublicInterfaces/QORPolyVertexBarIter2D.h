#pragma once

#include "QORPolyPolygon2D.h"

/// The bars around a vertex, counter-clockwise once an operator has run; null at the end. The present one may
/// be removed meanwhile.
class QORPolyVertexBarIter2D {
 public:
  explicit QORPolyVertexBarIter2D(const QORPolyVertex2D* vertex) : _vertex(vertex) { Begin(); }

  void Begin() {
    _last = _vertex->end ? GetEnd(_vertex->end).prev : 0;
    GoTo(_vertex->end);
  }
  bool End() const { return _end == 0; }
  QORPolyBar2D* operator*() const { return _vertex->owner->GetBar(_end >> 1); }
  QORPolyVertexBarIter2D& operator++() {
    GoTo(_next);
    return *this;
  }

 private:
  const QORPolyBar2D::End& GetEnd(int end) const { return _vertex->owner->GetBar(end >> 1)->ends[end & 1]; }
  void GoTo(int end) {
    _end = end;
    _next = end == 0 || end == _last ? 0 : GetEnd(end).next;
  }

  const QORPolyVertex2D* _vertex;
  int _end = 0, _next = 0, _last = 0;
};
