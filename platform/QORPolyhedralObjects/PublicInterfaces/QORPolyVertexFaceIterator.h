#pragma once

#include "QORPolyVertex.h"

/// The faces around a vertex, each once, in the order in which the vertex was added to them.
class QORPolyVertexFaceIterator {
 public:
  explicit QORPolyVertexFaceIterator(const QORPolyVertex* vertex)
      : _points(vertex ? vertex->GetPointUses() : std::span<const QORPolyVertex::PointUse>()) {
    Begin();
  }
  void Begin() {
    _position = 0;
    Settle();
  }
  bool End() const { return _position >= _points.size(); }
  QORPolyVertexFaceIterator& operator++() {
    ++_position;
    Settle();
    return *this;
  }
  QORPolyFace* GetFace() const { return _points[_position].face; }

 private:
  bool WasMet() const {
    for (std::size_t i = 0; i < _position; ++i)
      if (_points[i].face == _points[_position].face) return true;
    return false;
  }
  void Settle() {
    while (!End() && (!GetFace() || WasMet())) ++_position;
  }

  std::span<const QORPolyVertex::PointUse> _points;
  std::size_t _position = 0;
};
