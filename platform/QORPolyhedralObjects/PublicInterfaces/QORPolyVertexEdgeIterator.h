#pragma once

#include "QORPolyUseIterator.h"
#include "QORPolyVertex.h"

/// The edges that start or end at a vertex; a loop comes twice.
class QORPolyVertexEdgeIterator : public QORPolyUseIterator<QORPolyEdge* const> {
 public:
  explicit QORPolyVertexEdgeIterator(const QORPolyVertex* cell)
      : QORPolyUseIterator(cell ? cell->GetEdges() : std::span<QORPolyEdge* const>()) {}
  QORPolyEdge* GetEdge() const { return Current(); }
};
