#pragma once

#include "QORPolyEdge.h"
#include "QORPolyFaceUseIterator.h"

/// The faces beside an edge, each once.
class QORPolyEdgeFaceIterator : public QORPolyFaceUseIterator<QORPolyEdge::Use> {
 public:
  explicit QORPolyEdgeFaceIterator(const QORPolyEdge* edge)
      : QORPolyFaceUseIterator(edge ? edge->GetUses() : std::span<const QORPolyEdge::Use>()) {}
};
