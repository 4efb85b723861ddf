#pragma once

#include <memory>

#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"

class QORPolyOverlayClusterManager;

namespace PolyOverlay {

/// The tips of a cluster of the cluster manager, in the order in which they joined it; or one tip alone. They
/// stay the same when the cluster grows. A copy costs little however large the cluster is.
class TrackedTips {
 public:
  using Tips = KeySet<QORPolyOverlayTip*>;

  QORPolyOverlayTip* const* begin() const { return GetTips().begin(); }
  QORPolyOverlayTip* const* end() const { return GetTips().end(); }
  std::size_t size() const { return GetTips().Size(); }
  bool empty() const { return GetTips().IsEmpty(); }
  QORPolyOverlayTip* operator[](std::size_t position) const { return begin()[position]; }

  /// Returns false for a tip that is in no cluster.
  bool IsTracked() const { return _ofCluster != nullptr; }
  int CountElements() const { return static_cast<int>(size()); }
  /// A tip that is in no cluster contains itself and the tips that a point joins to it.
  bool Contains(const QORPolyOverlayElement* element) const;
  /// Empties the set and inserts the tips.
  void FillSet(KeySet<QORPolyOverlayTip*>& tips) const;

 private:
  friend class ::QORPolyOverlayClusterManager;
  const Tips& GetTips() const { return _ofCluster ? *_ofCluster : _alone; }

  std::shared_ptr<const Tips> _ofCluster;  ///< null for a tip that is in no cluster
  Tips _alone;
};

/// The bars of a cluster of the cluster manager, then the tips to which they have shrunk.
class TrackedBars : public DistinctWalk<QORPolyOverlayElement*> {
 private:
  friend class ::QORPolyOverlayClusterManager;
};

/// Returns the representative of a cluster: that of its first two tips which has the smaller id.
QORPolyOverlayTip* GetSmallerOfTwo(const TrackedTips& tips);

}  // namespace PolyOverlay
