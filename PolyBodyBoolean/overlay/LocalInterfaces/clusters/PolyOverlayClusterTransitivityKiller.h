#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "QORPolyOverlayClusterManager.h"

namespace Poly::Overlay {

/// Breaks chains of points between tips. Each point joins two tips that are close, but the ends of a chain of
/// them may lie far apart, and would be pulled together with their cluster.
class IClusterTransitivityKiller {
 public:
  /// What is to be done once all clusters have been looked at.
  struct Changes {
    PolyOverlay::KeySet<QORPolyOverlayPoint*> killedPoints;
    /// Pairs of tips that get a point, at the position of the first.
    std::vector<std::pair<QORPolyOverlayTip*, QORPolyOverlayTip*>> attractions;
  };

  /// Without a manager it makes its own. The manager is activated, and `Run` leaves it deactivated.
  IClusterTransitivityKiller(QORPolyBodyOverlay& overlay,
                             std::shared_ptr<QORPolyOverlayClusterManager> manager);
  virtual ~IClusterTransitivityKiller() = default;
  virtual std::shared_ptr<IClusterTransitivityKiller> Clone() const = 0;

  /// Tips that are farther apart than the distance are not to be joined.
  HRESULT Run(double distance);

 protected:
  virtual HRESULT ProcessCluster(const PolyOverlay::TrackedTips& cluster, Changes& changes) = 0;

  double _squareDistance = 0;

 private:
  QORPolyBodyOverlay& _overlay;
  std::shared_ptr<QORPolyOverlayClusterManager> _manager;
};

}  // namespace Poly::Overlay
