// In a tolerant overlay a tip and its image lie apart, and so do the images of images. These tests keep a
// transfer from joining clusters whose union would be wider than the tolerance.
#include <algorithm>
#include <utility>
#include <vector>

#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayTriangulatorClusterInfo.h"

using namespace PolyOverlay;
using TransferElement = QORPolyOverlayTriangulatorN::TransferElement;
using ClusterInfo = TransferElement::ClusterInfo;

// The new center is the mean weighted by count, and the radius is an upper bound that covers both
// old circles. With count 1, radius 0 at x = 0 and count 3, radius 1 at x = 4, the mean is 3, the
// radius max(3 + 0, 1 + 1) = 3 and the count 4.
void ClusterInfo::ClusterRecord::Merge(const ClusterRecord& other) {
  const QORMathPoint mean =
      center + (other.center - center) * (static_cast<double>(other.count) / (count + other.count));
  // Needs the old center, so it must precede the assignment of the mean.
  radius = std::max(center.DistanceTo(mean) + radius, other.center.DistanceTo(mean) + other.radius);
  center = mean;
  count += other.count;
}

// Registers with the manager, which shared ownership keeps alive until the destructor has
// deregistered.
ClusterInfo::ClusterInfo(std::shared_ptr<QORPolyOverlayClusterManager> manager, double halfTolerance)
    : _manager(std::move(manager)), _halfTolerance(halfTolerance) {
  _manager->AddReference(this);
}

ClusterInfo::~ClusterInfo() { _manager->RemoveReference(this); }

// Records are keyed by the smallest tip of a cluster, so the keys of both old clusters and of the
// merged one are dropped. GetRecord rebuilds the record when it is next needed.
void ClusterInfo::ClustersMerged(QORPolyOverlayTip* first, QORPolyOverlayTip* second,
                                 const TrackedTips& merged) {
  for (const QORPolyOverlayTip* representative : {first, second, GetSmallerOfTwo(merged)})
    _records.Remove(representative->serial);
}

// Only tracked clusters are cached; others are computed at each call. The result is a copy, so
// callers can merge into it without changing the cache. The cluster must hold at least one tip.
ClusterInfo::ClusterRecord ClusterInfo::GetRecord(const TrackedTips& cluster) {
  const unsigned key = GetSmallerOfTwo(cluster)->serial;
  if (const ClusterRecord* known = cluster.IsTracked() ? _records.Find(key) : nullptr) return *known;
  ClusterRecord record{cluster[0]->position};
  for (std::size_t i = 1; i < cluster.size(); ++i) record.Merge({cluster[i]->position});
  if (cluster.IsTracked()) _records.Insert(key, record);
  return record;
}

// Tips already in one cluster pass without a radius test, as joining them widens nothing. Since
// the radius is an upper bound, a union that would just fit may be refused.
bool ClusterInfo::AreClustersCompatible(QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
  const TrackedTips cluster = _manager->GetCoincidingTips(a);
  if (cluster.Contains(b)) return true;
  ClusterRecord record = GetRecord(cluster);
  record.Merge(GetRecord(_manager->GetCoincidingTips(b)));
  return record.radius <= _halfTolerance;
}

bool ClusterInfo::IsCompatibleWith(QORPolyOverlayTip* tip, const QORMathPoint& position) {
  ClusterRecord record = GetRecord(_manager->GetCoincidingTips(tip));
  record.Merge({position});
  return record.radius <= _halfTolerance;
}

// Records exist only for a nonzero tolerance. Half of it limits the radius: with 0.2, tips stay
// within 0.1 of the center and so within 0.2 of each other.
TransferElement::TransferElement(QORPolyBodyOverlay& overlay, const Options& options,
                                 std::shared_ptr<QORPolyOverlayClusterManager> clusterManager)
    : _overlay(overlay), _options(options), _clusterManager(std::move(clusterManager)) {
  if (double tolerance = 0; options.GetTolerance(&tolerance) && tolerance != 0)
    _clusterInfo = std::make_unique<ClusterInfo>(_clusterManager, tolerance / 2);
}

TransferElement::~TransferElement() = default;

// Without records there is either no tolerance, and everything is compatible, or a tolerance of
// zero, and all tips of both clusters must lie exactly at the position chosen for their union.
bool TransferElement::AreTipsCompatible(QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
  if (_clusterInfo) return _clusterInfo->AreClustersCompatible(a, b);
  double tolerance = 0;
  const TrackedTips ofA = _clusterManager->GetCoincidingTips(a), ofB = _clusterManager->GetCoincidingTips(b);
  if (!_options.GetTolerance(&tolerance) || ofA.Contains(b)) return true;
  std::vector<QORPolyOverlayTip*> both(ofA.begin(), ofA.end());
  both.insert(both.end(), ofB.begin(), ofB.end());
  const QORMathPoint position = _options.tipClusterPosition(both);
  return std::all_of(both.begin(), both.end(), [&](const QORPolyOverlayTip* tip) {
    return tip->position.SquareDistanceTo(position) <= tolerance * tolerance;
  });
}

// Without records every position is accepted, even when the tolerance is zero.
bool TransferElement::MayHaveImageAt(QORPolyOverlayTip* tip, const QORMathPoint& position) {
  return !_clusterInfo || _clusterInfo->IsCompatibleWith(tip, position);
}
