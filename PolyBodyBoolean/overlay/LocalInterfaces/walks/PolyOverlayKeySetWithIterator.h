#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// The vertices that are one bar away from a tip in its own operand, as keys in the cells that own them.
class KeySetWithIterator : public DistinctWalk<Tip> {
 public:
  KeySetWithIterator(const QORPolyBodyOverlay& overlay, const Tip& key);
};

}  // namespace PolyOverlay
