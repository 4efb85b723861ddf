#pragma once

#include "QORPolyUseIterator.h"
#include "QORPolyVertex.h"

/// The points of a body vertex on its faces.
class QORPolyVertexPointIterator : public QORPolyUseIterator<QORPolyVertex::PointUse> {
 public:
  explicit QORPolyVertexPointIterator(const QORPolyVertex* cell)
      : QORPolyUseIterator(cell ? cell->GetPointUses() : std::span<const QORPolyVertex::PointUse>()) {}
  QORIPolyPoint* GetPoint() const { return Current().point.get(); }  ///< no reference added
  QORPolyFace* GetFace() const { return Current().face; }            ///< null: a free point
};
