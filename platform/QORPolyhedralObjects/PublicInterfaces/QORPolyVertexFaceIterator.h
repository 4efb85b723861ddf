#pragma once

#include "QORPolyFaceUseIterator.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolyVertex.h"

/// The faces around a body vertex, each once, with the first point that the vertex has there.
class QORPolyVertexFaceIterator : public QORPolyFaceUseIterator<QORPolyVertex::PointUse> {
 public:
  explicit QORPolyVertexFaceIterator(const QORPolyVertex* vertex)
      : QORPolyFaceUseIterator(vertex ? vertex->GetPointUses() : std::span<const QORPolyVertex::PointUse>()) {
  }

  /// No reference is added.
  QORPolySurfaceVertex* GetPoint() const { return QORPolySurfaceVertex::Cast(Current().point.get()); }
};
