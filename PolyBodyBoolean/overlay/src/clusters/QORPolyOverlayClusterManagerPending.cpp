// What the cluster manager does with the clusters that have grown. *Completing* one makes its contacts agree
// with the elements that it touches; *merging* leaves one tip of it on each element of an operand.

#include <map>

#include "PolyOverlayBarSideIterator.h"
#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayOperandEditor.h"

using namespace PolyOverlay;

namespace {

using TipSet = KeySet<QORPolyOverlayTip*>;

/// For each bar and triangle that a cluster touches, the tips of the cluster that lie in it or on its border.
class StarMap {
 public:
  // An element is filed only if it is explicit. One tip can be filed under several elements, for
  // example under the bar it lies on and again under a triangle beside that bar.
  explicit StarMap(const TrackedTips& cluster) {
    KeySet<QORPolyOverlayElement*> star;
    for (QORPolyOverlayTip* const tip : cluster) {
      CollectElementsAround(GetExplicitTip(tip), star);
      for (QORPolyOverlayElement* const element : star) {
        if (element->IsImplicit()) continue;
        _elements.Insert(element);
        _tips[element->id].Insert(tip);
      }
    }
  }

  /// In the order in which they were met.
  const KeySet<QORPolyOverlayElement*>& GetElements() const { return _elements; }
  // Asking about an element that was never met adds an empty set for it, so callers need no test
  // first. References handed out earlier stay valid, because std::map does not move its entries on
  // insertion; Completion holds one while it asks for the sets of a triangle's sides.
  TipSet& GetTips(const QORPolyOverlayElement* element) { return _tips[element->id]; }
  void Forget(QORPolyOverlayTip* tip) {
    for (auto& entry : _tips) entry.second.Remove(tip);
  }

 private:
  KeySet<QORPolyOverlayElement*> _elements;
  std::map<unsigned, TipSet> _tips;  ///< by the element's id
};

/// One round of completion over the elements that a cluster touches.
class Completion {
 public:
  Completion(QORPolyBodyOverlay& overlay, const TrackedTips& cluster, bool linksSides)
      : _overlay(overlay), _stars(cluster), _linksSides(linksSides) {}

  // Handles each touched element once and stops at the first failure. The tips come from the map
  // built at construction, so a tip that joins during the round is not looked at here; HasGrown
  // lets CompleteCluster start another round with a new map.
  HRESULT Run() {
    KeySet<QORPolyOverlayElement*> waiting = _stars.GetElements();
    HRESULT result = S_OK;
    while (!waiting.IsEmpty() && SUCCEEDED(result)) {
      QORPolyOverlayElement* const element = waiting[0];
      waiting.Remove(element);
      const TipSet& tips = _stars.GetTips(element);
      if (tips.Size() < 2) continue;
      result = element->IsBar() ? CompleteBar(element->AsBar(), tips)
                                : CompleteTriangle(element->AsTriangle(), tips);
    }
    return result;
  }

  bool NeedsMerging() const { return _needsMerging; }
  bool HasGrown() const { return _hasGrown; }

 private:
  HRESULT CompleteBar(QORPolyOverlayBar* bar, const TipSet& tips) {
    QORPolyOverlayTip *lowest = nullptr, *highest = nullptr;
    // The limits start crossed and the comparisons are strict, so a tip at weight 1 cannot become
    // the lowest, nor one at weight 0 the highest. If all tips sit at one end, one pointer stays
    // null and no chain is made.
    double low = 1, high = 0;
    for (QORPolyOverlayTip* const tip : tips) {
      double weights[2];
      const HRESULT result = GetTipParametersOnBar(tip, bar, weights);
      if (FAILED(result)) return result;
      if (weights[1] < low) {
        low = weights[1];
        lowest = tip;
      }
      if (weights[1] > high) {
        high = weights[1];
        highest = tip;
      }
    }
    // Two tips at exactly 0 and 1 are the one case that needs no merging. Tips at 0, 0.4 and 1
    // fail on the count, and tips at 0 and 0.4 fail on the upper limit.
    if (tips.Size() != 2 || low != 0 || high != 1) _needsMerging = true;
    return lowest && highest && lowest != highest ? Chain(bar, tips, lowest, highest) : S_OK;
  }

  /// Joins each tip of the bar between `lowest` and `highest` to the next one.
  HRESULT Chain(QORPolyOverlayBar* bar, const TipSet& tips, QORPolyOverlayTip* lowest,
                QORPolyOverlayTip* highest) {
    const BarSideIterator along(bar);
    // If the lowest tip is not found, the index equals the size, the loop is skipped and the final
    // test gives E_FAIL. The same test catches a walk that runs off the end before it meets the
    // highest tip.
    std::size_t i = std::find(along.begin(), along.end(), lowest) - along.begin();
    for (; i + 1 < along.size() && along[i] != highest; ++i) {
      QORPolyOverlayTip* const next = along[i + 1];
      if (!next) return E_FAIL;
      // Take A, B and C in order on the bar, where only A and C are in the cluster and share a
      // point. The first step joins A to B, which makes the cluster grow; the second removes the
      // point between A and C and joins B to C.
      RemoveStrayPoints(next, along[i], i + 2 < along.size() ? along[i + 2] : nullptr, tips);
      QORPolyOverlayPoint* point = nullptr;
      const HRESULT result = _overlay.AddPointOnElements(along[i], next, point);
      if (FAILED(result)) return result;
      if (result == S_OK && !tips.Contains(next)) _hasGrown = true;
    }
    return i < along.size() && along[i] == highest ? S_OK : E_FAIL;
  }

  /// Removes the points from a tip to those of the bar that are not its neighbours there.
  void RemoveStrayPoints(const QORPolyOverlayTip* tip, const QORPolyOverlayTip* before,
                         const QORPolyOverlayTip* after, const TipSet& tips) {
    // Gathered first, so that no point is removed while the points of the tip are being walked.
    Poly::SmallVector<QORPolyOverlayPoint*, 8> stray;
    for (const QORPolyCopoint* const side : tip->Points()) {
      QORPolyOverlayTip* const mate = GetTipOfSide(side->GetMate());
      if (mate && mate != tip && mate != before && mate != after && tips.Contains(mate))
        stray.push_back(side->GetPoint());
    }
    for (QORPolyOverlayPoint* const point : stray) _overlay.RemovePoint(point);
  }

  HRESULT CompleteTriangle(QORPolyOverlayTriangle* triangle, const TipSet& tips) {
    if (_linksSides) LinkKeepersOfSides(triangle);
    QORPolyOverlayTip* const keeper = ChooseClusterKeeper(triangle, tips);
    for (QORPolyOverlayTip* const tip : tips) {
      // Tips on the border have another element as their explicit tip and are left alone. Those
      // inside the triangle are tied to the keeper, and one such tip is enough to ask for merging.
      if (tip == keeper || GetExplicitTip(tip) != triangle) continue;
      _needsMerging = true;
      QORPolyOverlayPoint* point = nullptr;
      const HRESULT result = _overlay.AddPointOnElements(tip, keeper, point);
      if (FAILED(result)) return result;
    }
    return S_OK;
  }

  // The pairs 0-1, 1-2 and 2-0 of the sides' keepers each get a segment in the triangle's cell. A
  // side without a bar or without tips has a null keeper and drops out of both its pairs, and two
  // sides that share a keeper need no segment.
  void LinkKeepersOfSides(const QORPolyOverlayTriangle* triangle) {
    QORPolyOverlayTip* keepers[3] = {};
    for (int side = 0; side < 3; ++side)
      if (const QORPolyOverlayBar* const bar = FindTriangleBar(triangle, side))
        keepers[side] = ChooseClusterKeeper(bar, _stars.GetTips(bar));
    for (int side = 0; side < 3; ++side) {
      QORPolyOverlayTip *const first = keepers[side], *const second = keepers[(side + 1) % 3];
      QORPolyOverlayBar* bar = nullptr;
      if (first && second && first != second)
        AddSegmentBetweenTips(_overlay, first, second, bar, triangle->cell, true);
    }
  }

  QORPolyBodyOverlay& _overlay;
  StarMap _stars;
  bool _linksSides;
  bool _needsMerging = false;
  bool _hasGrown = false;
};

QORMathPoint GetCentroidOn(const QORPolyOverlayElement* element, std::span<QORPolyOverlayTip* const> tips) {
  QORMathVector sum;
  int count = 0;
  for (const QORPolyOverlayTip* const tip : tips) {
    if (GetExplicitTip(tip) != element) continue;
    sum = sum + (tip->position - QORMathPoint());
    ++count;
  }
  // With no tip hosted by the element itself the origin is returned, which also avoids a division
  // by zero.
  return count == 0 ? QORMathPoint() : QORMathPoint() + sum / count;
}

}  // namespace

// The best tip so far is replaced only when another beats it, so the first stays if none does; an
// empty span gives null. A tip with a host beats one without, and then the host of lower dimension
// wins, so a tip on a bar is kept rather than one inside a triangle.
QORPolyOverlayTip* PolyOverlay::ChooseClusterKeeper(const QORPolyOverlayElement* element,
                                                    std::span<QORPolyOverlayTip* const> tips) {
  if (tips.empty()) return nullptr;
  const QORMathPoint centroid = GetCentroidOn(element, tips);
  const auto beats = [&](const QORPolyOverlayTip* tip, const QORPolyOverlayTip* best) {
    const QORPolyOverlayElement *const host = GetExplicitTip(tip), *const bestHost = GetExplicitTip(best);
    if (!host || !bestHost) return host != nullptr;
    if (host->GetDimension() != bestHost->GetDimension())
      return host->GetDimension() < bestHost->GetDimension();
    return host->cell->GetDimension() < bestHost->cell->GetDimension() ||
           tip->position.SquareDistanceTo(centroid) < best->position.SquareDistanceTo(centroid);
  };
  QORPolyOverlayTip* best = tips[0];
  for (QORPolyOverlayTip* const tip : tips.subspan(1))
    if (beats(tip, best)) best = tip;
  return best;
}

HRESULT QORPolyOverlayClusterManager::ProcessPending() {
  HRESULT result = CompletePendingClusters();
  if (FAILED(result)) return result;

  _merging = true;
  while (!_pending.IsEmpty()) {
    QORPolyOverlayTip* const tip = _pending[0];
    // Taken out before the merge, so that a failed merge is not tried again. The loop goes on
    // after a failure, and the first failure is what the caller gets.
    _pending.Remove(tip);
    result = FirstFailure(result, MergeClusterTips(tip));
  }
  _merging = false;
  return FAILED(result) ? result : S_OK;
}

HRESULT QORPolyOverlayClusterManager::CompletePendingClusters() {
  TipSet toMerge;
  HRESULT result = S_OK;
  while (!_pending.IsEmpty() && SUCCEEDED(result)) {
    QORPolyOverlayTip* representative = nullptr;
    // The loop ends only because CompleteCluster takes the members of the cluster, this tip among
    // them, out of the pending set. Clusters to merge are therefore kept aside and put back
    // afterwards.
    result = CompleteCluster(_pending[0], _pending, representative, toMerge);
    if (result == S_OK && representative) toMerge.Insert(representative);
  }
  for (QORPolyOverlayTip* const tip : toMerge) _pending.Insert(tip);
  return result;
}

HRESULT QORPolyOverlayClusterManager::CompleteCluster(QORPolyOverlayTip* tip, TipSet& pending,
                                                      QORPolyOverlayTip*& representative, TipSet& others) {
  HRESULT result = S_OK;
  bool needsMerging = false;
  // A new round needs both a tip newly chained in and a cluster that is really larger than before,
  // so the rounds stop once the size settles. The need for merging is remembered from every round.
  for (bool again = true; again;) {
    const TrackedTips cluster = GetTrackedElements(tip);
    Completion completion(_overlay, cluster, !_trackingOnly);
    result = completion.Run();
    needsMerging |= completion.NeedsMerging();
    again = SUCCEEDED(result) && completion.HasGrown() && GetTrackedElements(tip).size() > cluster.size();
  }

  representative = nullptr;
  for (QORPolyOverlayTip* const member : GetTrackedElements(tip)) {
    // Choosing the lowest id makes the result independent of the order of the members. They leave
    // both sets even after a failure; if the cluster has grown into one completed earlier, this
    // keeps it from being listed for merging twice.
    if (!representative || member->id < representative->id) representative = member;
    pending.Remove(member);
    others.Remove(member);
  }
  if (FAILED(result)) return E_FAIL;
  return needsMerging ? S_OK : S_FALSE;
}

HRESULT QORPolyOverlayClusterManager::MergeClusterTips(QORPolyOverlayTip* tip) {
  StarMap stars(GetTrackedElements(tip));
  std::vector<QORPolyOverlayElement*> elements(stars.GetElements().begin(), stars.GetElements().end());
  std::sort(elements.begin(), elements.end(),
            [](const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) { return a->id < b->id; });

  // Only implicit tips lie on these elements, so the merges leave the meshes and the elements as they are.
  HRESULT result = S_OK;
  for (const QORPolyOverlayElement* const element : elements) {
    // A copy, because Forget takes tips out of the stored set while this loop runs.
    const TipSet tips = stars.GetTips(element);
    if (tips.Size() < 2) continue;
    QORPolyOverlayTip* const keeper = ChooseClusterKeeper(element, tips);
    for (QORPolyOverlayTip* merged : tips) {
      if (merged == keeper || GetExplicitTip(merged) != element) continue;
      // Forgotten before the merge, so that the elements still to come neither choose this tip as
      // keeper nor merge it again.
      stars.Forget(merged);
      result = QORPolyOverlayOperandEditor::MergeTip(keeper, merged);
      if (FAILED(result)) return result;
    }
  }
  return result;
}

HRESULT QORPolyOverlayClusterManager::LinkThroughCommonSupports(QORPolyOverlayTip* first,
                                                                QORPolyOverlayTip* second) {
  // At least one of the two tips must be implicit; a pair of explicit tips is left unlinked, and
  // so is a null or repeated tip.
  if (!first || !second || first == second || (!first->IsImplicit() && !second->IsImplicit())) return S_OK;
  KeySet<QORPolyOverlayElement*> supports;
  FindCommonSupports(GetExplicitTip(first), GetExplicitTip(second), nullptr, supports, false);
  for (const QORPolyOverlayElement* const support : supports) {
    QORPolyOverlayBar* bar = nullptr;
    QORPolyOverlayPoint* point = nullptr;
    if (AddSegmentBetweenTips(_overlay, first, second, bar, support->cell, true) == S_OK)
      _overlay.AddPointOnElements(first, second, point);
  }
  return S_OK;
}
