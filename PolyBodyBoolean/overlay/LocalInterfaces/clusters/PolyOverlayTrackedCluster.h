#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"

class QORPolyOverlayClusterManager;

namespace PolyOverlay {

/// The tips of a cluster of the cluster manager, in the order in which they joined it; or one tip alone.
class TrackedTips : public DistinctWalk<QORPolyOverlayTip*> {
 public:
  /// Returns false for a tip that is in no cluster.
  bool IsTracked() const { return _tracked; }
  int CountElements() const { return GetCount(); }
  /// A tip that is in no cluster contains itself and the tips that a point joins to it.
  bool Contains(const QORPolyOverlayElement* element) const;
  /// Empties the set and inserts the tips.
  void FillSet(KeySet<QORPolyOverlayTip*>& tips) const;

 private:
  friend class ::QORPolyOverlayClusterManager;
  bool _tracked = false;
};

/// The bars of a cluster of the cluster manager, then the tips to which they have shrunk.
class TrackedBars : public DistinctWalk<QORPolyOverlayElement*> {
 private:
  friend class ::QORPolyOverlayClusterManager;
};

/// Returns the representative of a cluster: that of its first two tips which has the smaller id.
QORPolyOverlayTip* GetSmallerOfTwo(const TrackedTips& tips);

}  // namespace PolyOverlay
