#pragma once

#include "QORPolyEdge.h"
#include "QORPolyUseIterator.h"

/// The curves of an edge, one for each side of a face, orbit after orbit.
class QORPolyEdgeCurveIterator : public QORPolyUseIterator<QORPolyEdge::Use> {
 public:
  explicit QORPolyEdgeCurveIterator(const QORPolyEdge* edge)
      : QORPolyUseIterator(edge ? edge->GetUses() : std::span<const QORPolyEdge::Use>()) {}

  QORIPolyCurve* GetCurve() const { return Current().curve.get(); }  ///< no reference added
  QORPolyFace* GetFace() const { return Current().face; }            ///< null: a free wire
  int GetSide() const { return Current().side; }
  int GetOrbit() const { return Current().orbit; }

 protected:
  explicit QORPolyEdgeCurveIterator(std::span<const QORPolyEdge::Use> uses) : QORPolyUseIterator(uses) {}
};
