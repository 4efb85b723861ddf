/*
 * Decides which of two tips survives a merge and carries the merge out. `MergeTipsOfPoints` works
 * through a set of points, asks a decision function about the two tips of each, and hands the
 * answer to `MergeTips`. After a merge the survivor's points may enter the set again, so one merge
 * can lead to the next. The set belongs to the caller and is used up on the way.
 */
#include "PolyOverlayTipMerging.h"

#include <algorithm>
#include <array>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTrackers.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

namespace PolyOverlay {
namespace {

/// Takes the points that the overlay removes out of a set.
class PointSetObserver : public ScopedObserver {
 public:
  // Must live as long as the merging goes on: a merge can remove points still waiting in the set,
  // and the loop would otherwise pick them up later.
  PointSetObserver(QORPolyBodyOverlay& overlay, KeySet<QORPolyOverlayPoint*>& points)
      : ScopedObserver(overlay), _points(points) {}
  void RemovePoint(QORPolyOverlayPoint* point) override { _points.Remove(point); }

 private:
  KeySet<QORPolyOverlayPoint*>& _points;
};

MergeDirection DecideByExplicitElements(QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
  QORPolyOverlayElement *underA = GetExplicitElement(a), *underB = GetExplicitElement(b);
  if (!underA || !underB) return NoMerge;
  const QORPolyOverlayElement* common = GetFirstCommonSupport(underA, underB);
  // The tip whose element carries the other's gives way.
  return common == underB ? KeepFirst : common == underA ? KeepSecond : NoMerge;
}

/// For two vertices that no bar joins: one of them has to lie inside a face that has the other.
MergeDirection DecideWithoutSupport(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
  // Inside one face the lower id stays, so tips 5 and 8 leave 5 in whichever order they are
  // passed.
  if (a->cell == b->cell) return !a->cell->AsFace() ? NoMerge : a->id > b->id ? KeepSecond : KeepFirst;
  if (b->cell->AsFace() && IsSubCellOf(a->cell, b->cell)) return KeepFirst;
  return a->cell->AsFace() && IsSubCellOf(b->cell, a->cell) ? KeepSecond : NoMerge;
}

}  // namespace

MergeDirection GetTipMergeDirection(QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
  if (a->IsImplicit() || b->IsImplicit() || a->GetOperand() != b->GetOperand()) return NoMerge;
  // A tip inside one edge cannot stand for a tip inside another.
  if (a->cell->AsEdge() && b->cell->AsEdge() && a->cell != b->cell) return NoMerge;
  const QORPolyOverlayElement* support = GetFirstCommonSupport(a, b);
  if (!support) return DecideWithoutSupport(a, b);
  if (support == b) return KeepFirst;
  if (support == a) return KeepSecond;

  const int first = a->cell->GetDimension(), second = b->cell->GetDimension();
  // With both tips on the face's border, merging them would pinch the face together. Dimensions 0
  // and 1 are refused here; 1 and 2 pass, and the tip on the edge is kept below.
  if (support->cell->AsFace() && std::max(first, second) < 2) return NoMerge;
  if (!HasNoOtherEdgeBetween(a->cell, b->cell, support->cell)) return NoMerge;
  return first > second ? KeepSecond : KeepFirst;
}

bool HasNoOtherEdgeBetween(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b,
                           const QORPolyOverlayCell* support) {
  // The question arises only for two vertex cells and an edge; anything else, null included,
  // counts as no obstacle.
  if (!a || !b || !support || !a->AsVertex() || !b->AsVertex() || !support->AsEdge()) return true;
  // If two edges join the same vertices, the count is 2 and the answer false: collapsing one edge
  // would close the other into a loop.
  return !IsSubCellOf(a, support) || !IsSubCellOf(b, support) ||
         CountCommonEdgeCells(a->AsVertex(), b->AsVertex()) <= 1;
}

HRESULT MergeTips(QORPolyOverlayTip*& a, QORPolyOverlayTip*& b, MergeDirection direction) {
  if (direction == NoMerge) return S_FALSE;
  // The editor takes the tip to keep first, hence the swap. Both pointers go by reference, so the
  // caller must look at them again afterwards.
  return direction == KeepFirst ? QORPolyOverlayOperandEditor::MergeTip(a, b)
                                : QORPolyOverlayOperandEditor::MergeTip(b, a);
}

HRESULT MergeTipsOfPoints(QORPolyBodyOverlay& overlay, KeySet<QORPolyOverlayPoint*>& points,
                          PairDecision decide, MergedPointFilter filter) {
  const PointSetObserver observer(overlay, points);
  HRESULT code = S_OK;
  while (!points.IsEmpty() && SUCCEEDED(code)) {
    QORPolyOverlayPoint* point = points[0];
    // Taken out before the merge, so that each round shortens the set even if nothing is merged.
    points.Remove(point);
    // A caller's set may have outlived some of its points.
    if (!point->IsStored()) continue;
    std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    const MergeDirection direction =
        tips[0] && tips[1] && tips[0] != tips[1] ? decide(tips[0], tips[1]) : NoMerge;
    code = MergeTips(tips[0], tips[1], direction);
    // Tips whose merge would change how the body's cells hang together stay two, and their point ties them.
    if (code == E_NOTIMPL) code = S_FALSE;
    // S_FALSE counts as success and lets the loop go on, while a failure ends it and leaves the
    // remaining points in the set.
    if (code != S_OK || !filter) continue;
    // The comparison gives index 0 for `KeepFirst` and 1 for `KeepSecond`, which is the survivor.
    for (const QORPolyCopoint* side : tips[direction == KeepSecond]->Points())
      if (filter(side->GetPoint())) points.Insert(side->GetPoint());
  }
  // This is the code of the last point handled, so S_FALSE does not mean that nothing was merged.
  return code;
}

HRESULT MergeMatchingTips(QORPolyBodyOverlay& overlay, KeySet<QORPolyOverlayPoint*>& points) {
  const auto decide = [](QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
    return DecideByExplicitElements(a, b);
  };
  return MergeTipsOfPoints(overlay, points, decide, [](QORPolyOverlayPoint* point) {
    const std::array<QORPolyOverlayTip*, 2> tips = GetTipsOfPoint(point);
    return tips[0] && tips[1] && DecideByExplicitElements(tips[0], tips[1]) != NoMerge;
  });
}

HRESULT MergeMatchingTips(QORPolyBodyOverlay& overlay, KeySet<QORPolyOverlayPoint*>& points,
                          MergedPointFilter filter) {
  return MergeTipsOfPoints(
      overlay, points, [](QORPolyOverlayTip* a, QORPolyOverlayTip* b) { return GetTipMergeDirection(a, b); },
      filter);
}

}  // namespace PolyOverlay
