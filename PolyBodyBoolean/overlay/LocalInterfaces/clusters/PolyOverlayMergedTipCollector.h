#pragma once

#include "PolyOverlayElementObserver.h"
#include "PolyOverlayKeySet.h"

namespace PolyOverlay {

/// Remembers the tips into which others were merged while it was registered on the overlay.
class MergedTipCollector : public ElementObserver {
 public:
  void Clear() { _tips.RemoveAll(); }
  /// Inserts the triangles with a record around the explicit counterpart of each of these tips.
  void CollectTriangles(KeySet<QORPolyOverlayTriangle*>& triangles) const;

  void PrepareMergeTip(QORPolyOverlayTip*, QORPolyOverlayTip* merged) override { _tips.Remove(merged); }
  void ReactMergeTip(QORPolyOverlayTip* kept) override { _tips.Insert(kept); }
  void RemoveTip(QORPolyOverlayTip* tip) override { _tips.Remove(tip); }

 private:
  KeySet<QORPolyOverlayTip*> _tips;
};

}  // namespace PolyOverlay
