/*
 * Simplifies chains of contacts by taking out points and tips that carry no information of their
 * own. An inner point with its two segments becomes one segment between its neighbours, and a tip
 * held only by explicit links gives way to a bar between the tips beside it. Points are handled
 * first, so the pass over the tips sees what the first pass has left.
 */
#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyOverlayBarSideIterator.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayStitchBarPair.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"

// A chain is shortened by one inner point at a time, which also ends on a closed one.

namespace PolyOverlay {

namespace {

// Gives null unless the tip is implicit and lies inside a bar, so callers can use the result as a
// test as well.
QORPolyOverlayBar* GetHostBar(const QORPolyOverlayTip* tip) {
  QORPolyOverlayElement* const host = tip && tip->IsImplicit() ? GetExplicitTip(tip) : nullptr;
  return host ? host->AsBar() : nullptr;
}

/// Returns true if a line of segments only passes through the point, and no vertex is tied to it.
bool IsInterior(const QORPolyOverlayPoint* point) {
  const auto [first, second] = GetTipsOfPoint(point);
  // Valence 2 means that one segment arrives and one leaves. An end of a chain has 1 and a
  // branching has more, and both must stay.
  if (point->IsExplicitLink() || point->GetValence() != 2 || !GetHostBar(first) || !GetHostBar(second))
    return false;
  KeySet<QORPolyOverlayTip*> tips;
  KeySet<QORPolyOverlayPoint*> points;
  // The whole contact cluster is examined, because a tip can be tied to a vertex through other
  // contacts than this point.
  CollectTipContactCluster(first, tips, points);
  return std::all_of(tips.begin(), tips.end(),
                     [](const QORPolyOverlayTip* tip) { return tip->IsImplicit(); });
}

// Of the two tips of the point, the one on the given bar is wanted. A tip at an end of the bar
// counts too, since it is a sub-element of it.
QORPolyOverlayTip* FindTipOnBar(const QORPolyOverlayPoint* point, const QORPolyOverlayBar* bar) {
  for (QORPolyOverlayTip* tip : GetTipsOfPoint(point))
    if (tip && IsSameOrSubElement(GetExplicitTip(tip), bar)) return tip;
  return nullptr;
}

void ReplaceChainBySegment(QORPolyBodyOverlay& overlay, QORPolyOverlayPoint* middle) {
  // This is a copy because the segment does not outlast its point, while its multiplicity and
  // flags are needed at the end.
  const QORPolyOverlaySegment former(*middle->ring);
  QORPolyOverlayPoint* const begin = former.GetOtherPoint(middle);
  QORPolyOverlayPoint* const end = middle->ring->GetNextAround(middle)->GetOtherPoint(middle);
  QORPolyOverlayBar* hosts[2];
  QORPolyOverlayTip* ends[2][2];
  for (int side = 0; side < 2; ++side) {
    // Hosts and end tips are all looked up before the removal, since the middle point is what
    // leads to them.
    hosts[side] = GetHostBar(GetTipsOfPoint(middle)[side]);
    ends[side][0] = FindTipOnBar(begin, hosts[side]);
    ends[side][1] = FindTipOnBar(end, hosts[side]);
    // Nothing has been changed yet, so the chain stays whole if an end is not on the host bar.
    // Equal tips would give a bar without length, as when a closed chain is down to two points.
    if (!ends[side][0] || !ends[side][1] || ends[side][0] == ends[side][1]) return;
  }
  Poly::ThrowIfFailed(overlay.RemovePoint(middle));
  QORPolyOverlayBar* bars[2] = {};
  for (int side = 0; side < 2; ++side)
    Poly::ThrowIfFailed(
        GetOrAddBarBetweenTips(overlay, ends[side][0], ends[side][1], bars[side], hosts[side], true));
  QORPolyOverlaySegment* segment = nullptr;
  if (!Poly::IsDone(overlay.AddSegmentOnElements(bars[0], bars[1], begin, end, segment))) return;
  if (former.HasMultiplicity())
    segment->SetMultiplicity(former.begin == begin ? former.multiplicity : -former.multiplicity);
  segment->flags |= former.flags & QORPolyOverlaySegment::Detected;
}

void ReplaceLinkChainByBar(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* middle) {
  QORPolyOverlayBar* const host = GetHostBar(middle);
  // Without a host bar there is nothing to close up, so the tip is simply removed.
  if (!host) return Poly::ThrowIfFailed(overlay.RemoveTip(middle));
  const BarSideIterator along(host);
  QORPolyOverlayTip* const* const place = std::find(along.begin(), along.end(), middle);
  // The tip must have a neighbour on either side along this side of the bar, because these two
  // become the ends of the bar that closes the gap.
  if (place == along.end() || !place[-1] || !place[1]) Poly::ThrowExceptionHR(E_FAIL);
  QORPolyOverlayBar* bar = nullptr;
  Poly::ThrowIfFailed(overlay.RemoveTip(middle));
  Poly::ThrowIfFailed(GetOrAddBarBetweenTips(overlay, place[-1], place[1], bar, host, true));
}

}  // namespace

void ReconcilePointChains(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayPoint* point : overlay.Points())
    if (IsInterior(point)) ReplaceChainBySegment(overlay, point);
  for (QORPolyOverlayTip* tip : overlay.Tips())
    if (HasOnlyExplicitLinks(tip)) ReplaceLinkChainByBar(overlay, tip);
}

}  // namespace PolyOverlay
