#pragma once

#include "QORPolyFace.h"

/// The edges on the border of a face, each once. Other cells have none.
class QORPolyCellEdgeIterator {
 public:
  /// The cell may be null.
  explicit QORPolyCellEdgeIterator(const QORPolyCell* cell) {
    if (cell && cell->GetDimension() == 2) _edges = static_cast<const QORPolyFace*>(cell)->GetEdges();
  }
  void Begin() { _position = 0; }
  bool End() const { return _position >= _edges.size(); }
  QORPolyCellEdgeIterator& operator++() {
    ++_position;
    return *this;
  }
  QORPolyEdge* GetEdge() const { return _edges[_position]; }

 private:
  std::span<QORPolyEdge* const> _edges;
  std::size_t _position = 0;
};
