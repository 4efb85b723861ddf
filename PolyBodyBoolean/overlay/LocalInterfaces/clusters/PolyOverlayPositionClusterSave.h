#pragma once

#include <functional>
#include <memory>
#include <span>

#include "QORMathPoint.h"
#include "QORPolyOverlayClusterManager.h"

namespace Poly::Overlay {

/// Answers where a tip is when its whole cluster is meant, and keeps the answer until that cluster changes.
/// It must not be used from two threads at once.
class PositionClusterSave : private QORPolyOverlayClusterManager::Observer,
                            private PolyOverlay::ElementObserver {
 public:
  /// Computes the one position of a group of tips.
  using ClusterPosition = std::function<QORMathPoint(std::span<QORPolyOverlayTip* const>)>;

  /// Without a manager, and while it is not active, every tip stands alone.
  PositionClusterSave(QORPolyBodyOverlay& overlay, std::shared_ptr<QORPolyOverlayClusterManager> manager,
                      ClusterPosition position);
  PositionClusterSave(const PositionClusterSave&) = delete;
  PositionClusterSave& operator=(const PositionClusterSave&) = delete;
  ~PositionClusterSave() override;

  QORMathPoint GetPosition(QORPolyOverlayTip* tip);
  /// Returns `GetPosition` as a function, which must not outlive this object.
  std::function<QORMathPoint(QORPolyOverlayTip*)> MakePositionFunction();
  void CopyCallback(ClusterPosition& position) const { position = _position; }

 private:
  void ClustersActivated() override;
  void ClustersMerged(QORPolyOverlayTip* first, QORPolyOverlayTip* second,
                      const PolyOverlay::TrackedTips& merged) override;
  void ClustersReset() override;
  void RemoveTip(QORPolyOverlayTip* tip) override;

  QORPolyBodyOverlay& _overlay;
  std::shared_ptr<QORPolyOverlayClusterManager> _manager;
  ClusterPosition _position;
  Poly::Map<const QORPolyOverlayTip*, QORMathPoint> _saved;  ///< by the representative of the cluster
};

}  // namespace Poly::Overlay
