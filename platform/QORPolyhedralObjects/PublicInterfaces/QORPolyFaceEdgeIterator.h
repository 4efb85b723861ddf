/*
 * Hands the face's own edge span to the base walk; a null face gives an empty span instead.
 */
#pragma once

#include "QORPolyFace.h"
#include "QORPolyUseIterator.h"

/// The edges of a face, each once.
class QORPolyFaceEdgeIterator : public QORPolyUseIterator<QORPolyEdge* const> {
 public:
  explicit QORPolyFaceEdgeIterator(const QORPolyFace* cell)
      : QORPolyUseIterator(cell ? cell->GetEdges() : std::span<QORPolyEdge* const>()) {}
  QORPolyEdge* GetEdge() const { return Current(); }
};
