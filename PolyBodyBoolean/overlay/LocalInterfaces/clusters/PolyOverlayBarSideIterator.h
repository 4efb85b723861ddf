#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// The tips along a bar: its first end, the tip across each point that lies on it, and its second end. A
/// point that has no tip on its other side gives a null entry.
class BarSideIterator : public Walk<QORPolyOverlayTip*, 8> {
 public:
  explicit BarSideIterator(QORPolyOverlayBar* bar);
};

}  // namespace PolyOverlay
