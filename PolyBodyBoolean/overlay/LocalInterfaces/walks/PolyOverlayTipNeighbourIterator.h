#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// The tips that are one bar away from a tip in its own operand.
class TipNeighbourIterator : public DistinctWalk<QORPolyOverlayTip*> {
 public:
  using Filter = Poly::FunctionRef<bool(QORPolyOverlayTip*)>;

  TipNeighbourIterator() = default;
  TipNeighbourIterator(const QORPolyOverlayTip* tip, bool existingOnly, Filter filter = {}) {
    Begin(tip, existingOnly, filter);
  }
  /// Neighbours without a record get one, unless `existingOnly` is set.
  void Begin(const QORPolyOverlayTip* tip, bool existingOnly, Filter filter = {});
};

}  // namespace PolyOverlay
