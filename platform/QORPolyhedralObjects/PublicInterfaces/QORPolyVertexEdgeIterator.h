#pragma once

#include "QORPolyUseIterator.h"
#include "QORPolyVertex.h"

/// The edges at a body vertex in order of adding, each once, also a loop.
class QORPolyVertexEdgeIterator : public QORPolyUseIterator<QORPolyEdge*> {
 public:
  explicit QORPolyVertexEdgeIterator(const QORPolyVertex* vertex)
      : QORPolyUseIterator(vertex ? vertex->GetEdges() : std::span<QORPolyEdge* const>()) {}

  QORPolyVertexEdgeIterator& operator++() {
    for (const QORPolyEdge* const edge = GetEdge(); !End() && GetEdge() == edge;)
      QORPolyUseIterator::operator++();
    return *this;
  }
  QORPolyEdge* GetEdge() const { return Current(); }
};
