/*
 * Collects the triangles around a bar together with those around the bars in contact with it, as
 * if the touching bars were one edge. The bar's own triangles come first, then those of its mates.
 * Each mate is walked in the direction that matches the starting bar, found through the tips in
 * contact at the start. A triangle reached through several bars is listed once.
 */
#include "PolyOverlayEdgeOrbit.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {

namespace {

/// Returns the tip that an end of the segment joins to `tip`, or null.
const QORPolyOverlayElement* GetTipAcross(const QORPolyOverlaySegment* segment,
                                          const QORPolyOverlayElement* tip) {
  // Either end of the segment may be the one at `tip`, and `tip` may be on either side of that
  // point.
  for (const QORPolyOverlayPoint* const point : {segment->begin, segment->end})
    for (int i = 0; i < 2; ++i)
      if (point->side[i].support == tip) return point->side[1 - i].support;
  return nullptr;
}

}  // namespace

EdgeOrbit::EdgeOrbit(QORPolyOverlayBar* bar) {
  if (!bar) return;
  AddAround(bar->cell, bar->vertex[0], bar->vertex[1]);
  if (bar->segments) AddAroundMates(bar, bar->FindTip(0));
}

EdgeOrbit::EdgeOrbit(const QORPolyBodyOverlay& overlay, const Bar& key) {
  Init(overlay.GetCell(key.cellId), key.vertex[0], key.vertex[1]);
}

EdgeOrbit::EdgeOrbit(QORPolyOverlaySegment* segment) {
  if (!segment) return;
  for (const QORPolyCosegment& side : segment->side) {
    QORPolyOverlayBar* const bar = GetBarOfSide(&side);
    const QORPolyOverlayTip* const start = bar ? GetTipOfSide(side.GetBeginCopoint()) : nullptr;
    if (!start) continue;
    // The walk follows the segment's direction: if it begins at the bar's tip 1, the vertices are
    // taken as 1, then 0. The first side with a bar and a starting tip is enough, since the other
    // side's bar is reached as a mate.
    const int first = bar->FindTip(0) == start ? 0 : 1;
    AddAround(bar->cell, bar->vertex[first], bar->vertex[1 - first]);
    AddAroundMates(bar, start);
    return;
  }
}

void EdgeOrbit::Init(QORPolyOverlayCell* cell, int a, int b) {
  Clear();
  if (!cell || a == 0 || b == 0 || a == b) return;
  QORPolyOverlayBar* const bar = cell->GetBar(a, b);
  // The bar found may belong to another cell than the one asked, and then its owner is walked.
  QORPolyOverlayCell* const owner = bar && bar->cell == cell ? cell : cell->GetOwnerOfBar(a, b);
  AddAround(owner, a, b);
  if (bar && bar->segments) AddAroundMates(bar, owner->GetTip(a));
}

void EdgeOrbit::AddAround(QORPolyOverlayCell* cell, int a, int b) {
  const std::size_t nbEarlier = size();
  for (const OrientedTriangle& around : EdgeTriangles(cell, a, b)) {
    // A flat triangle can have two sides that coincide.
    const auto isSame = [&](const OrientedTriangle& other) {
      return other.face == around.face && other.triangle == around.triangle;
    };
    // EdgeTriangles lists no triangle twice within one call, so only entries from earlier calls
    // are compared.
    if (std::none_of(begin(), begin() + nbEarlier, isSame)) _items.push_back(around);
  }
}

void EdgeOrbit::AddAroundMates(QORPolyOverlayBar* bar, const QORPolyOverlayElement* startTip) {
  if (!startTip) return;
  for (const QORPolyCosegment* const side : bar->Segments()) {
    const QORPolyOverlayBar* const mate = GetBarOfSide(side->GetMate());
    if (!mate || mate == bar || mate->IsImplicit() || !side->owner->IsBetweenTips()) continue;
    const QORPolyOverlayElement* const mateStart = GetTipAcross(side->GetSegment(), startTip);
    if (!mateStart) continue;
    // If the tip across from the start is not the mate's tip 0, its vertices are swapped to keep
    // the common direction.
    const int first = mate->FindTip(0) == mateStart ? 0 : 1;
    AddAround(mate->cell, mate->vertex[first], mate->vertex[1 - first]);
  }
}

}  // namespace PolyOverlay
