#pragma once

#include <memory>

#include "PolyMap.h"
#include "QORMathPoint.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayTriangulatorTransferElement.h"

/// Keeps a ball around each cluster of tips, to tell whether two clusters may be joined without spreading too
/// far.
class QORPolyOverlayTriangulatorN::TransferElement::ClusterInfo
    : private QORPolyOverlayClusterManager::Observer {
 public:
  /// No cluster is to need a ball of more than that radius.
  ClusterInfo(std::shared_ptr<QORPolyOverlayClusterManager> manager, double halfTolerance);
  ClusterInfo(const ClusterInfo&) = delete;
  ClusterInfo& operator=(const ClusterInfo&) = delete;
  ~ClusterInfo() override;

  bool AreClustersCompatible(QORPolyOverlayTip* a, QORPolyOverlayTip* b);
  /// The same for a tip that is still to be made.
  bool IsCompatibleWith(QORPolyOverlayTip* tip, const QORMathPoint& position);

 private:
  struct ClusterRecord {
    QORMathPoint center;  ///< the mean of the positions
    int count = 1;
    double radius = 0;  ///< no position is farther from the centre

    void Merge(const ClusterRecord& other);
  };

  void ClustersActivated() override { _records.RemoveAll(); }
  void ClustersMerged(QORPolyOverlayTip* first, QORPolyOverlayTip* second,
                      const PolyOverlay::TrackedTips& merged) override;
  void ClustersReset() override { _records.RemoveAll(); }

  ClusterRecord GetRecord(const PolyOverlay::TrackedTips& cluster);

  std::shared_ptr<QORPolyOverlayClusterManager> _manager;
  double _halfTolerance;
  /// Made on demand, by the serial number of the representative.
  Poly::Map<unsigned, ClusterRecord> _records;
};
