/*
 * Saves the position computed for each tracked cluster, so that it is computed once until the
 * cluster changes. The manager reports merges and resets, and the overlay reports removed tips, to
 * which this object listens while the clusters are active. Tips and pairs without a cluster record
 * are computed at every call.
 */
#include "PolyOverlayPositionClusterSave.h"

#include "QORPolyBodyOverlay.h"

namespace Poly::Overlay {

PositionClusterSave::PositionClusterSave(QORPolyBodyOverlay& overlay,
                                         std::shared_ptr<QORPolyOverlayClusterManager> manager,
                                         ClusterPosition position)
    : _overlay(overlay), _manager(std::move(manager)), _position(std::move(position)) {
  if (!_manager) return;
  _manager->AddReference(this);
  if (_manager->IsActive()) _overlay.AddObserver(this);
}

PositionClusterSave::~PositionClusterSave() {
  if (!_manager) return;
  _manager->RemoveReference(this);
  _overlay.RemoveObserver(this);
}

QORMathPoint PositionClusterSave::GetPosition(QORPolyOverlayTip* tip) {
  if (!_manager || !_manager->IsActive()) return _position({&tip, 1});
  const PolyOverlay::TrackedTips cluster = _manager->GetCoincidingTips(tip);
  if (!cluster.IsTracked()) return _position(cluster);

  const QORPolyOverlayTip* const representative = GetSmallerOfTwo(cluster);
  if (const QORMathPoint* const saved = _saved.Find(representative)) return *saved;
  const QORMathPoint position = _position(cluster);
  _saved.Insert(representative, position);
  return position;
}

std::function<QORMathPoint(QORPolyOverlayTip*)> PositionClusterSave::MakePositionFunction() {
  // The function holds a plain pointer to this object and must not outlive it.
  return [this](QORPolyOverlayTip* tip) { return GetPosition(tip); };
}

void PositionClusterSave::ClustersActivated() {
  // Resetting first unregisters the observer, so that it is not registered twice, and drops old
  // positions.
  ClustersReset();
  _overlay.AddObserver(this);
}

void PositionClusterSave::ClustersMerged(QORPolyOverlayTip* first, QORPolyOverlayTip* second,
                                         const PolyOverlay::TrackedTips&) {
  // Both keys are former representatives. The joined cluster has other members, so neither saved
  // position holds for it.
  _saved.Remove(first);
  _saved.Remove(second);
}

void PositionClusterSave::ClustersReset() {
  _overlay.RemoveObserver(this);
  _saved.RemoveAll();
}

void PositionClusterSave::RemoveTip(QORPolyOverlayTip* tip) { _saved.Remove(tip); }

}  // namespace Poly::Overlay
