// Tips that a chain of points joins form a cluster. Each new point may join two clusters, as in a union-find,
// but members are also removed one by one, and callers want to go through them. So every member maps to a
// shared record of its cluster, and a join moves the members of one record to the other, one by one. Pairs
// that are joined only to each other are by far the most frequent and need no record: their one point tells
// the same.
//
// A record lives as long as a member maps to it. Bars have clusters, too. One of tips and one of bars may be
// linked, when a segment has a bar on one side and has shrunk to a tip on the other.

#include "QORPolyOverlayClusterManager.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"

using namespace PolyOverlay;

namespace {

/// A set of tips that is copied only if it changes while somebody holds what it was.
class SnapshotTips {
 public:
  using Tips = TrackedTips::Tips;

  void Insert(QORPolyOverlayTip* tip) { GetOwn().Insert(tip); }
  void Remove(QORPolyOverlayTip* tip) { GetOwn().Remove(tip); }
  std::shared_ptr<const Tips> GetTips() const { return _tips; }

  unsigned Size() const { return _tips->Size(); }
  bool IsEmpty() const { return _tips->IsEmpty(); }
  QORPolyOverlayTip* operator[](unsigned position) const { return (*_tips)[position]; }
  QORPolyOverlayTip* const* begin() const { return _tips->begin(); }
  QORPolyOverlayTip* const* end() const { return _tips->end(); }

 private:
  Tips& GetOwn() {
    // Whoever got the set from GetTips keeps it unchanged. With such a holder the count is above
    // 1, and the change goes to a fresh copy; otherwise the set is changed in place.
    if (_tips.use_count() > 1) _tips = std::make_shared<Tips>(*_tips);
    return *_tips;
  }

  std::shared_ptr<Tips> _tips = std::make_shared<Tips>();
};

}  // namespace

// The links between the two kinds of records are weak in both directions. Shared ones would form a
// cycle and keep both alive after their last members had gone.
struct QORPolyOverlayClusterManager::TipCluster {
  SnapshotTips members;
  std::weak_ptr<BarCluster> link;
};

struct QORPolyOverlayClusterManager::BarCluster {
  KeySet<QORPolyOverlayBar*> members;
  std::weak_ptr<TipCluster> link;
};

namespace {

bool JoinsTwoElements(const QORPolyOverlayContact* contact) {
  return contact->IsBetweenTips() && !contact->IsSingleSided();
}

/// Returns true for the points and segments that make clusters.
bool Coincides(const QORPolyOverlayContact* contact) {
  return !contact->IsExplicitLink() && JoinsTwoElements(contact);
}

/// Returns true if a tip or a bar coincides with at least two others.
bool IsWellConnected(const QORPolyOverlayElement* element) {
  const QORPolyOverlayCoelement* side = GetContactList(element);
  // An explicit link is skipped at the head of the list alone, so this relies on it standing
  // first. Counting stops at two, which is all the answer needs.
  if (side && side->owner->IsExplicitLink()) side = side->next;
  int count = 0;
  for (; side && count < 2; side = side->next) count += JoinsTwoElements(side->owner);
  return count == 2;
}

// Two bars joined only to each other need no record, because their segment already tells that they
// belong together.
bool AreLoneBars(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) {
  return a->IsBar() && b->IsBar() && !IsWellConnected(a) && !IsWellConnected(b);
}

/// Returns the bars across the coinciding segments of a tip or a bar.
Poly::SmallVector<QORPolyOverlayBar*, 4> GetBarsAcross(const QORPolyOverlayElement* element) {
  Poly::SmallVector<QORPolyOverlayBar*, 4> bars;
  for (const QORPolyCosegment* const side : element->Segments())
    if (QORPolyOverlayBar* const bar = GetBarOfSide(side->GetMate()); bar && Coincides(side->owner))
      bars.push_back(bar);
  return bars;
}

// Update replaces a former mapping of the member, which may release the last reference to its old
// record. The old record's own member set is left as it is.
template <class Map, class Cluster, class Member>
void Enter(Map& clusters, const std::shared_ptr<Cluster>& cluster, Member* member) {
  cluster->members.Insert(member);
  clusters.Update(member, cluster);
}

/// Takes the element, which has been in no cluster, into one, or all members of the cluster that it is in.
template <class Map, class Cluster, class Member>
void EnterWithItsCluster(Map& clusters, const std::shared_ptr<Cluster>& cluster, Member* element) {
  const std::shared_ptr<Cluster>* const found = clusters.Find(element);
  if (!found) return Enter(clusters, cluster, element);
  // This copy keeps the old record alive. The loop below remaps its members, and without the copy
  // the record could be destroyed while its set is still being walked.
  const std::shared_ptr<Cluster> former = *found;
  if (former == cluster) return;
  for (Member* const member : former->members) Enter(clusters, cluster, member);
}

// Takes away the mappings but leaves the member set alone, so that it can be walked meanwhile. The
// caller must hold the record.
template <class Map, class Cluster>
void Dissolve(Map& clusters, const std::shared_ptr<Cluster>& cluster) {
  for (const QORPolyOverlayElement* const member : cluster->members) clusters.Remove(member);
}

}  // namespace

QORPolyOverlayClusterManager::QORPolyOverlayClusterManager(QORPolyBodyOverlay& overlay, bool trackingOnly)
    : _overlay(overlay), _trackingOnly(trackingOnly) {}

QORPolyOverlayClusterManager::~QORPolyOverlayClusterManager() { Deactivate(); }

// Tips come first, because joining the sides of a segment looks up tip clusters to link them with
// those of bars. The result is that of the bar clusters, S_FALSE if they had been built before.
HRESULT QORPolyOverlayClusterManager::Activate(bool queueAll) {
  BuildTipClusters();
  const HRESULT result = BuildBarClusters();
  if (queueAll) {
    // The queue is switched on after the build, which therefore still saw the former setting. Only
    // tips with a record are queued here, so lone pairs are not.
    _hasQueue = true;
    for (unsigned i = 0; i < _tipClusters.Size(); ++i)
      _pending.Insert(const_cast<QORPolyOverlayTip*>(_tipClusters.GetKey(i)->AsTip()));
  }
  Register();
  return result;
}

HRESULT QORPolyOverlayClusterManager::ActivateTipClusters() {
  const HRESULT result = BuildTipClusters();
  Register();
  return result;
}

void QORPolyOverlayClusterManager::Register() {
  // Activation of the tip clusters may be followed by a full one, and the flag keeps the manager
  // from being registered twice.
  if (!_registered) _overlay.AddObserver(this);
  _registered = true;
}

void QORPolyOverlayClusterManager::Deactivate() {
  if (_registered) _overlay.RemoveObserver(this);
  // Clearing the built flags lets a later activation build everything anew.
  _registered = _tipClustersBuilt = _barClustersBuilt = false;
  _tipClusters.RemoveAll();
  _barClusters.RemoveAll();
  _pending.RemoveAll();  // from now on nobody would say when one of them is removed
  // Listeners hear of it last, when the maps are already empty.
  for (Observer* const listener : _listeners) listener->ClustersReset();
}

// Switching the queue off forgets the tips that wait in it, and later joins add none until it is
// on again.
void QORPolyOverlayClusterManager::SetPendingQueueDisabled(bool disabled) {
  _hasQueue = !disabled;
  if (disabled) _pending.RemoveAll();
}

void QORPolyOverlayClusterManager::AddReference(Observer* listener) {
  if (listener) _listeners.push_back(listener);
}

void QORPolyOverlayClusterManager::RemoveReference(Observer* listener) {
  const auto found = std::find(_listeners.begin(), _listeners.end(), listener);
  // One entry goes per call, so a listener added twice has to be removed twice.
  if (found != _listeners.end()) _listeners.erase(found);
}

HRESULT QORPolyOverlayClusterManager::BuildTipClusters() {
  if (_tipClustersBuilt) return S_FALSE;
  const bool completesPairs = !_trackingOnly && _hasQueue;
  // The loop runs over a separate list of the points, so those added while linking do not disturb
  // it.
  for (const QORPolyOverlayPoint* const point : _overlay.Points().ToVector()) {
    if (!Coincides(point)) continue;
    const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    // In a chain A-B-C, B coincides with two tips, so both points lead to a join. If A and B have
    // only each other, no record is made; with a queue in use, the pair is handed to
    // LinkThroughCommonSupports instead.
    if (IsWellConnected(tips[0]) || IsWellConnected(tips[1]))
      JoinTips(tips[0], tips[1], false);
    else if (completesPairs)
      LinkThroughCommonSupports(tips[0], tips[1]);
  }
  // Set after the loop, so that listeners are told when the clusters are complete.
  _tipClustersBuilt = true;
  for (Observer* const listener : _listeners) listener->ClustersActivated();
  return S_OK;
}

HRESULT QORPolyOverlayClusterManager::BuildBarClusters() {
  if (_barClustersBuilt) return S_FALSE;
  for (const QORPolyOverlaySegment* const segment : _overlay.Segments())
    if (Coincides(segment)) JoinSides(segment->side[0].support, segment->side[1].support);
  _barClustersBuilt = true;
  return S_OK;
}

std::shared_ptr<QORPolyOverlayClusterManager::TipCluster> QORPolyOverlayClusterManager::FindTipCluster(
    const QORPolyOverlayElement* tip) const {
  const std::shared_ptr<TipCluster>* const found = _tipClusters.Find(tip);
  return found ? *found : nullptr;
}

// For a tip with a record, the link decides, and it gives null once the bar cluster has gone. A
// tip without one is searched through the bars across its segments; the nested call gets a bar and
// goes no deeper.
std::shared_ptr<QORPolyOverlayClusterManager::BarCluster> QORPolyOverlayClusterManager::FindBarCluster(
    QORPolyOverlayElement* element) const {
  if (!element->IsTip()) {
    const std::shared_ptr<BarCluster>* const found = _barClusters.Find(element);
    return found ? *found : nullptr;
  }
  if (const std::shared_ptr<TipCluster> tips = FindTipCluster(element)) return tips->link.lock();
  for (QORPolyOverlayBar* const bar : GetBarsAcross(element))
    if (std::shared_ptr<BarCluster> bars = FindBarCluster(bar)) return bars;
  return nullptr;
}

// Returns S_FALSE if both tips are in one cluster already, which AddPoint uses to stay silent. If
// each has its own, the members of the second move to the record of the first: {A, B, C} and {D,
// E, F} joined by A-D all end in the record of A.
HRESULT QORPolyOverlayClusterManager::JoinTips(QORPolyOverlayTip* first, QORPolyOverlayTip* second,
                                               bool queue) {
  std::shared_ptr<TipCluster> cluster = FindTipCluster(first);
  const std::shared_ptr<TipCluster> ofSecond = FindTipCluster(second);
  if (cluster && cluster == ofSecond) return S_FALSE;
  if (!cluster) cluster = ofSecond ? ofSecond : std::make_shared<TipCluster>();

  Poly::SmallVector<QORPolyOverlayTip*, 4> newcomers;
  for (QORPolyOverlayTip* const tip : {first, second}) {
    // Must be tested before the tip enters, since afterwards the map contains it in any case.
    if (!_tipClusters.Contains(tip)) newcomers.push_back(tip);
    EnterWithItsCluster(_tipClusters, cluster, tip);
  }
  // A newcomer may have been one of a lone pair. Its mate comes too, so that the cluster does not depend on
  // the order in which the points were added. Those who come with their cluster have their mates there.
  for (std::size_t i = 0; i < newcomers.size(); ++i)
    for (const QORPolyCopoint* const side : newcomers[i]->Points()) {
      QORPolyOverlayTip* const mate = GetTipOfSide(side->GetMate());
      if (!mate || !Coincides(side->owner) || _tipClusters.Contains(mate)) continue;
      Enter(_tipClusters, cluster, mate);
      // The list grows while it is walked, which is why the loop uses an index. Mates of mates are
      // reached in this way, until no coinciding tip without a cluster is left.
      newcomers.push_back(mate);
    }
  // One tip stands for the whole cluster in the queue.
  if (queue && _hasQueue) _pending.Insert(first);
  return S_OK;
}

// Brings the two sides of a coinciding segment into one bar cluster. Bars become members, while a
// tip takes part through the link between its cluster and that of the bars.
void QORPolyOverlayClusterManager::JoinSides(QORPolyOverlayElement* first, QORPolyOverlayElement* second) {
  std::shared_ptr<BarCluster> cluster = FindBarCluster(first);
  const std::shared_ptr<BarCluster> ofSecond = FindBarCluster(second);
  // Any member of the second record brings the others along, so the first will do. If both sides
  // share a record already, nothing changes.
  if (cluster && ofSecond) return EnterWithItsCluster(_barClusters, cluster, ofSecond->members[0]);
  if (!cluster) cluster = ofSecond;
  if (!cluster) {
    // A segment with no bar on either side makes no bar cluster, and neither do two lone bars.
    if (AreLoneBars(first, second) || (!first->IsBar() && !second->IsBar())) return;
    cluster = std::make_shared<BarCluster>();
  }

  for (QORPolyOverlayElement* const side : {first, second}) {
    if (QORPolyOverlayBar* const bar = side->AsBar(); bar && !_barClusters.Contains(bar)) {
      Enter(_barClusters, cluster, bar);
      // A new bar may have been one of a lone pair without a record. The bars across its segments
      // come too, with their whole clusters if they have any.
      for (QORPolyOverlayBar* const mate : GetBarsAcross(bar))
        EnterWithItsCluster(_barClusters, cluster, mate);
    } else if (const std::shared_ptr<TipCluster> tips = FindTipCluster(side)) {
      // Both directions are set, so that the other cluster can be found from either.
      tips->link = cluster;
      cluster->link = tips;
    }
  }
}

// A tracked tip yields the shared set without copying it, and later changes do not show in it. An
// untracked tip yields itself alone, without the mate of a lone pair, and null yields an empty
// set.
TrackedTips QORPolyOverlayClusterManager::GetTrackedElements(QORPolyOverlayTip* tip) const {
  TrackedTips tips;
  if (const std::shared_ptr<TipCluster>* const cluster = _tipClusters.Find(tip)) {
    tips._ofCluster = (*cluster)->members.GetTips();
  } else if (tip) {
    tips._alone.Insert(tip);
  }
  return tips;
}

// Completes what GetTrackedElements leaves out. For a lone pair A and B, asking for A gives both,
// as the mate is read from the points of A.
TrackedTips QORPolyOverlayClusterManager::GetCoincidingTips(QORPolyOverlayTip* tip) const {
  TrackedTips tips = GetTrackedElements(tip);
  if (tip && !tips.IsTracked())
    for (const QORPolyCopoint* const side : tip->Points())
      if (Coincides(side->owner)) tips._alone.Insert(GetTipOfSide(side->GetMate()));
  return tips;
}

// A bar gives the bars of its cluster, or itself and the bars across it if it has no record. A tip
// adds the tips of its own cluster to the bars found for it. The result is empty for null and for
// a tip that has neither.
TrackedBars QORPolyOverlayClusterManager::GetBarCluster(QORPolyOverlayElement* element) const {
  TrackedBars found;
  if (!element) return found;
  if (const std::shared_ptr<BarCluster> bars = FindBarCluster(element)) {
    for (QORPolyOverlayBar* const bar : bars->members) found._items.Insert(bar);
  } else if (element->IsBar()) {
    found._items.Insert(element);
    for (QORPolyOverlayBar* const bar : GetBarsAcross(element)) found._items.Insert(bar);
  }
  if (const std::shared_ptr<TipCluster> tips = FindTipCluster(element))
    for (QORPolyOverlayTip* const tip : tips->members) found._items.Insert(tip);
  return found;
}

// Points added while _merging is set are ignored. A new pair gets no record, but listeners are
// told about it as they are about a join.
void QORPolyOverlayClusterManager::AddPoint(QORPolyOverlayPoint* point) {
  if (_merging || !Coincides(point)) return;
  const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
  const auto getRepresentative = [this](QORPolyOverlayTip* tip) {
    return _listeners.empty() ? nullptr : GetSmallerOfTwo(GetTrackedElements(tip));
  };
  // Taken before the join, because listeners know the clusters by their former representatives,
  // and afterwards both tips would give the same one. Without listeners the lookup is spared.
  QORPolyOverlayTip *const first = getRepresentative(tips[0]), *const second = getRepresentative(tips[1]);

  const auto needsCluster = [this](const QORPolyOverlayTip* tip) {
    return IsWellConnected(tip) || _tipClusters.Contains(tip);
  };
  if (std::any_of(tips.begin(), tips.end(), needsCluster) && JoinTips(tips[0], tips[1], true) != S_OK) return;
  for (Observer* const listener : _listeners)
    listener->ClustersMerged(first, second, GetTrackedElements(tips[0]));
}

void QORPolyOverlayClusterManager::AddSegment(QORPolyOverlaySegment* segment) {
  // Until the bar clusters are built, segments can be left out, since BuildBarClusters goes
  // through all of them.
  if (_barClustersBuilt && Coincides(segment)) JoinSides(segment->side[0].support, segment->side[1].support);
}

// Hands a waiting place in the queue to another member, so that the cluster is not forgotten along
// with the tip. The local pointer keeps the record alive when the last mapping goes.
void QORPolyOverlayClusterManager::RemoveTip(QORPolyOverlayTip* tip) {
  const bool wasPending = _pending.Remove(tip) == S_OK;
  const std::shared_ptr<TipCluster> cluster = FindTipCluster(tip);
  if (!cluster) return;
  _tipClusters.Remove(tip);
  cluster->members.Remove(tip);
  if (wasPending && !_merging && !cluster->members.IsEmpty()) _pending.Insert(cluster->members[0]);
  // A pair needs no record. Of four members three keep it; of three the remaining two lose it and
  // are found through their points again.
  if (cluster->members.Size() <= 2) Dissolve(_tipClusters, cluster);
}

void QORPolyOverlayClusterManager::RemoveBar(QORPolyOverlayBar* bar) {
  const std::shared_ptr<BarCluster> cluster = FindBarCluster(bar);
  if (!cluster) return;
  _barClusters.Remove(bar);
  cluster->members.Remove(bar);
  // A record of two bars or fewer is kept as long as a tip cluster is linked to it, because it
  // also carries that link.
  if (cluster->members.Size() <= 2 && cluster->link.expired()) Dissolve(_barClusters, cluster);
}

namespace PolyOverlay {
namespace {

// Finds the corners of the element that are in the cluster. A bar has corners 0 and 1, a triangle
// 0 to 2, and those without a tip record are skipped. A tip is entered itself, with no test of
// membership.
template <class Cluster>
void CollectCornersIn(const Cluster& cluster, QORPolyOverlayElement* element,
                      KeySet<QORPolyOverlayElement*>& found) {
  if (element->IsTip()) {
    found.Insert(element);
    return;
  }
  for (int corner = 0; corner <= element->GetDimension(); ++corner)
    if (QORPolyOverlayTip* const tip = FindTip(element, corner); tip && cluster.Contains(tip))
      found.Insert(tip);
}

// Finds the members that lie on the host, which are those whose explicit element it is.
void CollectMembersOn(const TrackedBars& cluster, const QORPolyOverlayElement* host,
                      KeySet<QORPolyOverlayElement*>& found) {
  for (QORPolyOverlayElement* const member : cluster)
    if (GetExplicitElement(member) == host) found.Insert(member);
}

}  // namespace

HRESULT CollectTrackedContacts(const QORPolyOverlayClusterManager& manager, QORPolyOverlayTip* tip,
                               QORPolyOverlayElement* element, KeySet<QORPolyOverlayElement*>& found) {
  // Cleared before the test for null, so that a failure leaves nothing from an earlier call.
  found.RemoveAll();
  if (!element) return E_FAIL;
  CollectCornersIn(manager.GetTrackedElements(tip), element, found);
  return S_OK;
}

HRESULT CollectBarClusterContacts(const QORPolyOverlayClusterManager& manager, QORPolyOverlayElement* member,
                                  QORPolyOverlayElement* element, KeySet<QORPolyOverlayElement*>& found) {
  found.RemoveAll();
  if (!element) return E_FAIL;
  const TrackedBars cluster = manager.GetBarCluster(member);
  if (cluster.Contains(element)) found.Insert(element);
  // Members can lie inside an explicit bar or triangle. A tip has no inside, and an implicit
  // element is not a host.
  if (!element->IsTip() && !element->IsImplicit()) CollectMembersOn(cluster, element, found);
  CollectCornersIn(cluster, element, found);
  // For a triangle, members on its three sides count as well. Sides without a record or without
  // segments are passed over.
  for (int side = 0; element->IsTriangle() && side < 3; ++side)
    if (const QORPolyOverlayBar* const bar = FindTriangleBar(element->AsTriangle(), side);
        bar && bar->segments)
      CollectMembersOn(cluster, bar, found);
  return S_OK;
}

}  // namespace PolyOverlay
