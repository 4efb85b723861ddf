#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayElementObserver.h"
#include "PolyOverlayTrackedCluster.h"

/// Keeps track of the groups of tips that chains of points between tips make into one vertex, and of the
/// groups of bars that lie on each other, while the overlay changes. Explicit links do not count.
///
/// Two tips that are only joined to each other form no stored cluster; `TrackedTips::Contains` knows of them
/// all the same. Removing a contact never splits a cluster: deactivate and activate again for that. Tips
/// whose clusters have grown wait in a queue until `ProcessPending` merges those of one operand.
class QORPolyOverlayClusterManager : public PolyOverlay::ElementObserver {
 public:
  /// Is told when clusters are built, joined and dropped.
  class Observer {
   public:
    virtual ~Observer() = default;
    virtual void ClustersActivated() {}
    /// The tips are the representatives of the two clusters before they were joined.
    virtual void ClustersMerged(QORPolyOverlayTip*, QORPolyOverlayTip*, const PolyOverlay::TrackedTips&) {}
    virtual void ClustersReset() {}
  };

  /// A manager that only tracks adds no segments of its own to the overlay.
  QORPolyOverlayClusterManager(QORPolyBodyOverlay& overlay, bool trackingOnly);
  ~QORPolyOverlayClusterManager() override;

  /// Builds the clusters of tips and bars and follows the overlay from now on; S_FALSE if they were built.
  /// `queueAll` puts every tip that is in a cluster into the queue.
  HRESULT Activate(bool queueAll);
  /// The same for the clusters of tips alone.
  HRESULT ActivateTipClusters();
  void Deactivate();
  bool IsActive() const { return _tipClustersBuilt || _barClustersBuilt; }
  bool AreTipClustersBuilt() const { return _tipClustersBuilt; }

  bool IsTrackingOnly() const { return _trackingOnly; }
  void SetTrackingOnly(bool trackingOnly) { _trackingOnly = trackingOnly; }
  /// Without a queue nothing is ever pending.
  void SetPendingQueueDisabled(bool disabled);

  /// Listeners are not owned.
  void AddReference(Observer* listener);
  void RemoveReference(Observer* listener);

  /// Returns the tips of a tip's cluster as they are now, or the tip alone when it is in none.
  PolyOverlay::TrackedTips GetTrackedElements(QORPolyOverlayTip* tip) const;
  /// The same, but of two tips that are only joined to each other it returns both.
  PolyOverlay::TrackedTips GetCoincidingTips(QORPolyOverlayTip* tip) const;
  /// Returns the bars that coincide with a bar. For a tip: the bars that have shrunk to it, then its cluster.
  PolyOverlay::TrackedBars GetBarCluster(QORPolyOverlayElement* element) const;

  /// Completes the clusters in the queue, then merges in each the tips that lie on one element of an operand.
  HRESULT ProcessPending();
  /// Completes the clusters in the queue, and leaves in it one tip of each that needs merging.
  HRESULT CompletePendingClusters();
  /// Chains the cluster's tips along each bar that carries several, and ties those inside a triangle to that
  /// triangle's keeper. Takes the cluster's tips out of both sets. S_FALSE if there is nothing to merge.
  HRESULT CompleteCluster(QORPolyOverlayTip* tip, PolyOverlay::KeySet<QORPolyOverlayTip*>& pending,
                          QORPolyOverlayTip*& representative,
                          PolyOverlay::KeySet<QORPolyOverlayTip*>& others);
  HRESULT MergeClusterTips(QORPolyOverlayTip* tip);
  /// Joins two tips, one of them implicit, by a segment in every element that holds both.
  HRESULT LinkThroughCommonSupports(QORPolyOverlayTip* first, QORPolyOverlayTip* second);

  void RemoveTip(QORPolyOverlayTip* tip) override;
  void RemoveBar(QORPolyOverlayBar* bar) override;
  void AddPoint(QORPolyOverlayPoint* point) override;
  void AddSegment(QORPolyOverlaySegment* segment) override;

 private:
  struct TipCluster;
  struct BarCluster;

  HRESULT BuildTipClusters();
  HRESULT BuildBarClusters();
  void Register();
  HRESULT JoinTips(QORPolyOverlayTip* first, QORPolyOverlayTip* second, bool queue);
  void JoinSides(QORPolyOverlayElement* first, QORPolyOverlayElement* second);
  std::shared_ptr<TipCluster> FindTipCluster(const QORPolyOverlayElement* tip) const;
  std::shared_ptr<BarCluster> FindBarCluster(QORPolyOverlayElement* element) const;

  QORPolyBodyOverlay& _overlay;
  bool _trackingOnly;
  bool _tipClustersBuilt = false;
  bool _barClustersBuilt = false;
  bool _registered = false;
  bool _hasQueue = true;
  bool _merging = false;  ///< while pending clusters are merged, new points are not looked at
  PolyOverlay::KeySet<QORPolyOverlayTip*> _pending;
  Poly::Map<const QORPolyOverlayElement*, std::shared_ptr<TipCluster>> _tipClusters;  ///< by member
  Poly::Map<const QORPolyOverlayElement*, std::shared_ptr<BarCluster>> _barClusters;  ///< by member
  std::vector<Observer*> _listeners;
};

namespace PolyOverlay {

/// Returns the tip into which the others of a cluster on one element are merged: one on the lowest kind of
/// element, and of those the one in the lowest cell or nearest to the middle. Null without tips.
QORPolyOverlayTip* ChooseClusterKeeper(const QORPolyOverlayElement* element,
                                       std::span<QORPolyOverlayTip* const> tips);

/// Fills the set with the corners of an element that belong to a tip's cluster. E_FAIL without an element.
HRESULT CollectTrackedContacts(const QORPolyOverlayClusterManager& manager, QORPolyOverlayTip* tip,
                               QORPolyOverlayElement* element, KeySet<QORPolyOverlayElement*>& found);
/// Fills the set with the members of the bar cluster of `member` that lie on an element or on its border.
HRESULT CollectBarClusterContacts(const QORPolyOverlayClusterManager& manager, QORPolyOverlayElement* member,
                                  QORPolyOverlayElement* element, KeySet<QORPolyOverlayElement*>& found);

}  // namespace PolyOverlay
