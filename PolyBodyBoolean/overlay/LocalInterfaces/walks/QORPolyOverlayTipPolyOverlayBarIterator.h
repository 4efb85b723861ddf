#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayWalk.h"

/// The keys of the bars that leave a vertex. In reference mode they are all bars of the operand at that
/// vertex, each named in the cell that owns it. Otherwise they are the bars of the key's own face or edge,
/// and for a vertex cell those of the edges around it.
class QORPolyOverlayTipPolyOverlayBarIterator : public PolyOverlay::DistinctWalk<PolyOverlay::Bar> {
 public:
  QORPolyOverlayTipPolyOverlayBarIterator() = default;
  QORPolyOverlayTipPolyOverlayBarIterator(const QORPolyBodyOverlay& overlay, const PolyOverlay::Tip& key,
                                          bool referenceMode) {
    Begin(overlay, key, referenceMode);
  }

  void Begin(const QORPolyBodyOverlay& overlay, const PolyOverlay::Tip& key, bool referenceMode);
  bool End() const { return IsDone(); }
  void Reset() { Clear(); }
};
