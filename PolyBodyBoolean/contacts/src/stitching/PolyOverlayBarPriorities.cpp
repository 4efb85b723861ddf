/*
 * Picks one representative in each cluster of permanent mates, the member with the smallest
 * priority value, and copies its new contacts to the others. Bars are rated over their whole
 * cluster, and that rating is carried over to tips, which is what the propagation compares.
 * Stitching can therefore work on one bar per cluster, provided that the propagation runs
 * afterwards to give the other members the same contacts.
 */
#include "PolyOverlayBarPriorities.h"

#include <algorithm>
#include <type_traits>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayRecords.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayTipPolyOverlayBarIterator.h"

namespace PolyOverlay {

namespace {

// Permanent contacts are left out of the copying, and so are single-sided ones, which have no
// second side to repeat.
bool IsNew(const QORPolyOverlayCoelement* side) {
  return !side->IsPermanent() && !side->owner->IsSingleSided();
}

/// Returns the point that repeats `place`, a side on the representative or on one of its tips, on another
/// member.
QORPolyOverlayPoint* GetOrAddCopy(QORPolyBodyOverlay& overlay, const QORPolyCopoint* place,
                                  QORPolyOverlayElement* member) {
  QORPolyOverlayPoint copy;
  if (place->support->IsBar()) {
    copy.side[0].SetSupport(member);
    copy.side[0].ProjectOnSupport(place->GetPosition());
  } else {
    // The tips of a cluster are at exactly one position.
    const QORMathPoint& position = place->support->AsTip()->position;
    // Vertex 0 is taken if it lies exactly at the position, otherwise vertex 1 without a further
    // test. No tolerance is involved, so this rests on the mates having identical coordinates.
    copy.side[0].SetSupport(GetTip(member, GetVertexPosition(member, 0) == position ? 0 : 1));
    copy.side[0].SetPosition(position);
  }
  // Only the side on the member is new. The other side is taken over as it is, so the copy touches
  // the same counterpart as the original.
  copy.side[1].CopyFrom(*place->GetMate());
  QORPolyOverlayPoint* point = nullptr;
  overlay.AddPoint(copy, point);
  return point;
}

void CopyNewContacts(QORPolyBodyOverlay& overlay, const QORPolyOverlayElement* best,
                     QORPolyOverlayElement* member) {
  // Both lists are complete before anything is added, because the calls below put contacts into
  // the overlay that these loops would otherwise still be walking.
  std::vector<const QORPolyCopoint*> places;
  std::vector<const QORPolyCosegment*> stretches;
  for (const QORPolyCopoint* side : best->Points())
    if (IsNew(side)) places.push_back(side);
  for (const QORPolyCosegment* side : best->Segments())
    if (IsNew(side)) stretches.push_back(side);

  for (const QORPolyCopoint* place : places)
    if (!GetOrAddCopy(overlay, place, member)) Poly::ThrowExceptionHR(E_FAIL);
  for (const QORPolyCosegment* stretch : stretches) {
    // An end may be permanent or lie on a tip of the bar, and then it is not among the places
    // copied above, so both ends are requested here.
    QORPolyOverlayPoint* const begin = GetOrAddCopy(overlay, stretch->GetBeginCopoint(), member);
    QORPolyOverlayPoint* const end = GetOrAddCopy(overlay, stretch->GetEndCopoint(), member);
    QORPolyOverlaySegment* segment = nullptr;
    Poly::ThrowIfFailed(
        overlay.AddSegmentBetweenPoints(begin, end, stretch->GetMate()->support, member, false, segment));
  }
}

}  // namespace

int GetPriorityIdFromBar(const QORPolyBodyOverlay& overlay, const BarPriority& priority, const Bar& key,
                         Bar& best) {
  // The comparison is strict, so the earlier bar wins a tie: with 5 for the key and 3 for each of
  // two mates, the first mate becomes best and 3 is returned.
  best = key;
  int smallest = priority(key);
  for (const QORPolyOverlayBar* member : GetPermanentCluster(FindBar(overlay, key))) {
    const int value = priority(Bar(member));
    if (value >= smallest) continue;
    smallest = value;
    best = Bar(member);
  }
  return smallest;
}

// A tip gets the smallest value among the clusters of the bars around it, so bars rated 7, 4 and 9
// give 4. The result is -1 for a triangle, an element without an explicit host, or a tip without
// bars.
int GetPriorityIdOfElement(const BarPriority& priority, const QORPolyOverlayElement* element) {
  const QORPolyOverlayElement* const host = GetExplicitElement(element);
  if (!host || host->IsTriangle()) return -1;
  const QORPolyBodyOverlay& overlay = *host->GetOverlay();
  Bar best;
  if (host->IsBar()) return GetPriorityIdFromBar(overlay, priority, Bar(host->AsBar()), best);
  int smallest = -1;
  for (const Bar& bar : QORPolyOverlayTipPolyOverlayBarIterator(overlay, Tip(host->AsTip()), false)) {
    const int value = GetPriorityIdFromBar(overlay, priority, bar, best);
    // The first value must replace the starting -1, which std::min would otherwise keep.
    smallest = smallest < 0 ? value : std::min(smallest, value);
  }
  return smallest;
}

template <class Element>
void PropagateNewContactsToElementCluster(const BarPriority& priority, QORPolyBodyOverlay& overlay) {
  std::vector<Element*> elements;
  if constexpr (std::is_same_v<Element, QORPolyOverlayTip>)
    elements = overlay.Tips().ToVector();
  else
    elements = overlay.Bars().ToVector();

  // Whole clusters are marked at once, so each is handled a single time, whichever member comes up
  // first.
  Marks done;
  for (Element* element : elements) {
    if (done.Has(element) || !HasPermanentMate(element)) continue;
    const auto cluster = GetPermanentCluster(element);
    const Element* best = element;
    int smallest = GetPriorityIdOfElement(priority, element);
    for (const Element* member : cluster) {
      done.Set(member);
      const int value = GetPriorityIdOfElement(priority, member);
      if (value < smallest) best = member;
      smallest = std::min(smallest, value);
    }
    for (Element* member : cluster)
      if (member != best) CopyNewContacts(overlay, best, member);
  }
}

// The template body is in this source, so other sources can link only to the instantiations listed
// here.
template void PropagateNewContactsToElementCluster<QORPolyOverlayTip>(const BarPriority&,
                                                                      QORPolyBodyOverlay&);
template void PropagateNewContactsToElementCluster<QORPolyOverlayBar>(const BarPriority&,
                                                                      QORPolyBodyOverlay&);

}  // namespace PolyOverlay
