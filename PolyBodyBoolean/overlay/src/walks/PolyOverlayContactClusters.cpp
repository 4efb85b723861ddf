/*
 * Gathers an element and the elements that touch it directly into a small list, from which callers
 * loop, pick the member with the smallest id, or mark members. The list is filled once, on
 * construction, and reaches one contact away, so a chain of contacts is not followed to its end. A
 * filter, when given, applies to the starting element too.
 */
#include "PolyOverlayContactClusters.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

TipClusterIterator::TipClusterIterator(QORPolyOverlayTip* tip, ElementFilter filter) {
  if (!tip) return;
  if (!filter || filter(tip)) _items.push_back(tip);
  for (const QORPolyCopoint* const side : tip->Points()) {
    QORPolyOverlayTip* const mate = GetTipOfSide(side->GetMate());
    if (mate && mate != tip && (!filter || filter(mate))) _items.push_back(mate);
  }
}

BarClusterIterator::BarClusterIterator(QORPolyOverlayElement* bar, ElementFilter filter) {
  if (!bar) return;
  if (!filter || filter(bar)) _items.push_back(bar);
  for (const QORPolyCosegment* const side : bar->Segments()) {
    QORPolyOverlayElement* const mate = side->GetMate()->support;
    // A segment makes two bars mates only if it runs between tips.
    if (mate != bar && side->owner->IsBetweenTips() && (!filter || filter(mate))) _items.push_back(mate);
  }
}

QORPolyOverlayTip* GetMinTip(QORPolyOverlayTip* tip, ElementFilter filter) {
  QORPolyOverlayTip* smallest = nullptr;
  for (QORPolyOverlayTip* const member : TipClusterIterator(tip, filter))
    if (!smallest || member->id < smallest->id) smallest = member;
  return smallest;
}

QORPolyOverlayBar* GetMinBar(QORPolyOverlayBar* bar, ElementFilter filter) {
  QORPolyOverlayBar* smallest = nullptr;
  // Members that are not bars are passed over, and null comes back when none is left.
  for (QORPolyOverlayElement* const member : BarClusterIterator(bar, filter))
    if (member->IsBar() && (!smallest || member->id < smallest->id)) smallest = member->AsBar();
  return smallest;
}

void MarkTipCluster(QORPolyOverlayTip* tip, Marks& visited) {
  for (const QORPolyOverlayTip* const member : TipClusterIterator(tip)) visited.Set(member);
}

}  // namespace PolyOverlay
