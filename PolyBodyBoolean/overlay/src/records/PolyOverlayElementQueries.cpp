/*
 * Answers questions about one tip, bar or triangle record by looking through the list of contact
 * sides that hangs on it. An implicit element leads over its explicit link to the mate side, whose
 * support is the explicit element; other elements are represented by a single-sided contact.
 * InitElementFlags decides how both are searched: in order of insertion the list is walked,
 * otherwise only its head and the first side behind the mark are looked at. The vertex queries at
 * the end compare records where they exist and keys elsewhere.
 */
#include "PolyOverlayElementQueries.h"

#include <algorithm>

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

using Element = QORPolyOverlayElement;
using Side = QORPolyOverlayCoelement;

/// Returns the side that an implicit element has in its explicit link, or null. Unless the list is in the
/// order of insertion, the link stands at its head; or, once it is permanent, first behind the mark.
Side* FindExplicitLink(const Element* element) {
  Side* side = GetContactList(element);
  if (element->flags & Element::InsertionOrder) {
    while (side && !side->owner->IsExplicitLink()) side = side->next;
    return side;
  }
  if (side && !side->owner->IsExplicitLink()) side = GetPermanentContacts(element);
  return side && side->owner->IsExplicitLink() ? side : nullptr;
}

// For an implicit element the result is the mate of its link side, so it belongs to the explicit
// element and not to the one passed in.
Side* GetReferenceSide(const Element* element) {
  if (element->IsImplicit()) {
    Side* const link = FindExplicitLink(element);
    return link ? link->GetMate() : nullptr;
  }
  Side* side = GetContactList(element);
  if (element->flags & Element::InsertionOrder) {
    while (side && !side->owner->IsSingleSided()) side = side->next;
    return side;
  }
  // Only two places are tried, the head and the first permanent side. The test below turns down a
  // two-sided contact found there instead of walking on.
  if (side && !side->owner->IsSingleSided()) side = GetPermanentContacts(element);
  return side && side->owner->IsSingleSided() ? side : nullptr;
}

template <class Record>
void CollectContactCluster(Record* start, KeySet<Record*>& members, KeySet<QORPolyOverlayPoint*>& points) {
  // The set is result and queue in one: the loop reads Size() anew each time because members grows
  // under it. If A touches B and B touches C, A brings in B, and B brings in C; B also leads back
  // to A, so the walk ends only because inserting a known member adds nothing.
  members.RemoveAll();
  points.RemoveAll();
  members.Insert(start);
  for (unsigned i = 0; i < members.Size(); ++i) {
    for (QORPolyCopoint* side : members[i]->Points()) {
      Element* const mate = side->GetMate()->support;
      // The test of the kind is what makes the cast valid. A contact with an element of another
      // kind still gives its point, but no member.
      if (mate && mate->GetKind() == start->GetKind()) members.Insert(static_cast<Record*>(mate));
      points.Insert(side->GetPoint());
    }
  }
}

// Gives -1, 0 or 1 by comparisons alone; a NaN on either side gives 0.
int Sign(double a, double b) { return (a > b) - (a < b); }

}  // namespace

void InitElementFlags(Element* element, const QORPolyOverlayCell* cell) {
  // Without a cell or an overlay there are no options to ask, and the flags stay as they are.
  if (!cell || !cell->operand->overlay) return;
  const QORPolyBodyOverlayOptions& options = cell->operand->overlay->GetOptions();
  if (options.IsOverlayChangeActive(OverlayLevel::PermanentCCOrder))
    element->flags |= Element::PermanentGroupOrder;
  // This bit is cleared first and so follows the options on every call, while PermanentGroupOrder
  // above is only ever set here.
  element->flags &= ~Element::InsertionOrder;
  if (!options.IsOverlayChangeActive(OverlayLevel::IntegratedIterativeBoolean))
    element->flags |= Element::InsertionOrder;
}

// ---- The lists

Side* GetContactList(const Element* element) {
  if (element->IsTip()) return element->points;
  if (element->IsBar()) return element->segments;
  return element->patches;
}

Side* GetPermanentContacts(const Element* element) {
  // Without a mark the whole list counts as permanent. A mark at the end of the list gives null.
  return element->mark ? element->mark->next : GetContactList(element);
}

bool HasForeignContact(const Element* element) {
  const Side* const side = GetPermanentContacts(element);
  // A lone single-sided contact does not count. A two-sided contact at the front is enough, and
  // behind a single-sided one it takes just one more side.
  return side && (!side->owner->IsSingleSided() || side->next);
}

Element* GetExplicitElement(const Element* element) {
  // Anything that is not implicit is its own explicit element, and null stays null. An implicit
  // element without a link also gives null, so callers must test the result.
  if (!element || !element->IsImplicit()) return const_cast<Element*>(element);
  const Side* const link = FindExplicitLink(element);
  return link ? link->GetMate()->support : nullptr;
}

bool HasImplicitCounterpart(const Element* element) {
  if (element->IsImplicit()) return false;
  // The rule about the place of a link holds for the list of the implicit element. This is the
  // list of the other end, so it is walked from the head, including what stands before the mark.
  for (const Side* side = GetContactList(element); side; side = side->next)
    if (side->owner->IsExplicitLink()) return true;
  return false;
}

bool HasOnlyExplicitLinks(const Element* tip) {
  if (!tip->IsImplicit()) return false;
  for (const QORPolyCopoint* side : tip->Points())
    if (!side->owner->IsExplicitLink()) return false;
  // An implicit tip with an empty list also ends here and gives true.
  return true;
}

QORPolyCopoint* GetReferenceCopoint(const Element* tip) {
  return tip->IsTip() ? static_cast<QORPolyCopoint*>(GetReferenceSide(tip)) : nullptr;
}

QORPolyCosegment* GetReferenceCosegment(const Element* bar) {
  return bar->IsBar() ? static_cast<QORPolyCosegment*>(GetReferenceSide(bar)) : nullptr;
}

QORPolyOverlayPoint* GetTipPoint(QORPolyOverlayTip* tip) {
  if (tip->IsImplicit()) {
    const Side* const link = FindExplicitLink(tip);
    return link ? link->owner->AsPoint() : nullptr;
  }
  // Unlike the implicit case, which only reads, this may add a point to the overlay.
  QORPolyOverlayPoint* point = nullptr;
  return SUCCEEDED(tip->GetOverlay()->GetOrAddPointOfElement(tip, point)) ? point : nullptr;
}

QORPolyOverlaySegment* GetBarSegment(QORPolyOverlayBar* bar) {
  if (bar->IsImplicit()) {
    const Side* const link = FindExplicitLink(bar);
    return link ? link->owner->AsSegment() : nullptr;
  }
  QORPolyOverlaySegment* segment = nullptr;
  return SUCCEEDED(bar->GetOverlay()->GetOrAddSegmentOfBar(bar, segment)) ? segment : nullptr;
}

int GetPositionInList(const Side* head, const Side* side) {
  // Positions count from 1. In a list A, B, C, side A gives 1 and C gives 3; a side that is not in
  // the list gives 4, and a null side gives the length, 3.
  int position = side ? 1 : 0;
  for (; head && head != side; head = head->next) ++position;
  return position;
}

void CollectTipContactCluster(QORPolyOverlayTip* tip, KeySet<QORPolyOverlayTip*>& tips,
                              KeySet<QORPolyOverlayPoint*>& points) {
  CollectContactCluster(tip, tips, points);
}

void CollectBarContactCluster(QORPolyOverlayBar* bar, KeySet<QORPolyOverlayBar*>& bars,
                              KeySet<QORPolyOverlayPoint*>& points) {
  CollectContactCluster(bar, bars, points);
}

// ---- Vertices and edges

QORPolyOverlayTip* GetTip(const Element* element, int i) {
  if (element->IsTip()) return const_cast<Element*>(element)->AsTip();
  return element->IsBar() ? element->AsBar()->GetTip(i) : GetOrCreateTriangleTip(element->AsTriangle(), i);
}

QORPolyOverlayTip* FindTip(const Element* element, int i) {
  if (element->IsTip()) return const_cast<Element*>(element)->AsTip();
  return element->IsBar() ? element->AsBar()->FindTip(i) : FindTriangleTip(element->AsTriangle(), i);
}

QORPolyOverlayBar* GetBar(const Element* element, int i) {
  if (element->IsTriangle()) return GetOrCreateTriangleBar(element->AsTriangle(), i);
  return const_cast<Element*>(element)->AsBar();
}

Tip GetVertexKey(const Element* element, int i) {
  if (element->IsTip()) return Tip(element->AsTip());
  // An implicit element has no usable vertex numbers of its own in the cell, so the key comes from
  // the tip record; if none is found, it is a default key.
  if (element->IsImplicit()) return Tip(FindTip(element, i));
  const int* const vertices = element->IsBar() ? element->AsBar()->vertex : element->AsTriangle()->vertex;
  return MakeTipKey(element->cell, vertices[i]);
}

const QORMathPoint& GetVertexPosition(const Element* element, int i) {
  if (element->IsTip()) return element->AsTip()->position;
  return element->IsBar() ? element->AsBar()->end[i] : element->AsTriangle()->corner[i];
}

bool IsVertexOfElement(const Element* a, const Element* b) {
  // Elements of equal dimension cannot be vertices or edges of each other, so this also covers a
  // equal to b.
  if (!a || !b || a->GetDimension() == b->GetDimension()) return false;
  const Element* const low = a->GetDimension() < b->GetDimension() ? a : b;
  const Element* const high = low == a ? b : a;
  if (!low->cell || low->GetOperand() != high->GetOperand()) return false;

  // Vertices are compared by their records or keys, not by their numbers in the higher element's cell: an
  // implicit tip has no number, and a vertex on a seam has two.
  const auto isVertexOfHigh = [&](int i) {
    const QORPolyOverlayTip* const tip = FindTip(low, i);
    for (int j = 0; j <= high->GetDimension(); ++j)
      if (tip ? tip == FindTip(high, j) : GetVertexKey(low, i) == GetVertexKey(high, j)) return true;
    return false;
  };
  // A tip needs one match, a bar needs both of its ends among the vertices of the higher element.
  return isVertexOfHigh(0) && (low->IsTip() || isVertexOfHigh(1));
}

int CompareCoordinatesOnElement(const Element* element, const double p[3], const double q[3]) {
  if (element->IsTip()) return 0;
  // The entry with index 0 is not read. With 0.2 and 0.5 in p[1] and p[2] against 0.7 and 0.1 in
  // q, a triangle gives 1, because 0.5 is larger than 0.1; a bar looks only at index 1 and gives
  // -1.
  if (element->IsTriangle() && p[2] != q[2]) return Sign(p[2], q[2]);
  return Sign(p[1], q[1]);
}

}  // namespace PolyOverlay
