/*
 * Keeps the lists in which an element holds the sides of its contacts, one list for points, one
 * for segments and one for patches. `LinkSide` chooses the place of a side from the kind of
 * element, its flags and the contact, and `SideList` does the linking while it updates the head,
 * the tail and the mark. Placement is decided at the moment of linking, so a side whose properties
 * change has to be unlinked and linked again.
 */
#include "PolyOverlaySideLists.h"

#include "PolyOverlayRecords.h"
#include "QORAssert.h"

namespace PolyOverlay {
namespace {

using Element = QORPolyOverlayElement;
using Side = QORPolyOverlayCoelement;

/// One of the three lists of an element, with its head and its tail kept right.
class SideList {
 public:
  SideList(Element* element, int dimension) : _element(element), _dimension(dimension) {}

  bool IsOfOwnDimension() const { return _dimension == _element->GetDimension(); }
  Side* Last() const { return _element->lastSide[_dimension]; }
  Side* Head() const {
    if (_dimension == 0) return _element->points;
    if (_dimension == 1) return _element->segments;
    return _element->patches;
  }

  /// A null anchor puts the side at the head.
  void PutAfter(Side* side, Side* anchor) {
    if (anchor) {
      side->LinkAfter(anchor);
    } else {
      side->LinkBefore(Head());
      SetHead(side);
    }
    // Without a follower the side is the new tail. This also covers the first side of an empty
    // list, which becomes head and tail at once.
    if (!side->next) _element->lastSide[_dimension] = side;
  }

  // The head, tail and mark are moved while the side still has its neighbours, so `Unlink` has to
  // come last. A mark on the side falls back to the previous one, or to null at the head.
  void Remove(Side* side) {
    QOR_ASSERT(side->previous || side == Head());
    if (side == Head()) SetHead(side->next);
    if (side == Last()) _element->lastSide[_dimension] = side->previous;
    if (side == _element->mark) _element->mark = side->previous;
    side->Unlink();
  }

 private:
  void SetHead(Side* side) {
    if (_dimension == 0) {
      _element->points = static_cast<QORPolyCopoint*>(side);
    } else if (_dimension == 1) {
      _element->segments = static_cast<QORPolyCosegment*>(side);
    } else {
      _element->patches = static_cast<QORPolyCopatch*>(side);
      // The flag mirrors whether the patch list has a head, so it must change together with it.
      _element->flags = side ? _element->flags | Element::HasPatches : _element->flags & ~Element::HasPatches;
    }
  }

  Element* _element;
  int _dimension;
};

double ParameterOf(const Side* side) { return static_cast<const QORPolyCopoint*>(side)->weight[1]; }

/// Returns the last point of a bar that lies before `side`, or null. The search starts at the nearer end.
Side* FindPlaceOnBar(const SideList& list, const Side* side) {
  const double parameter = ParameterOf(side);
  Side* before = list.Last();
  if (!before || parameter - ParameterOf(list.Head()) > ParameterOf(before) - parameter) {
    while (before && ParameterOf(before) >= parameter) before = before->previous;
    return before;
  }
  before = nullptr;
  for (Side* other = list.Head(); other && ParameterOf(other) < parameter; other = other->next)
    before = other;
  return before;
}

/// The own-dimension list reads: the own contact, the others that are not permanent up to the mark, and
/// behind the mark the permanent ones.
void LinkInPermanentGroupOrder(Element* element, SideList& list, Side* side, bool own) {
  Side*& mark = element->mark;
  if (side->IsPermanent()) {
    if (own) return list.PutAfter(side, mark);
    if (!mark) return list.PutAfter(side, list.Head());
    // The new side goes behind the first permanent one, which keeps its place right after the
    // mark.
    return list.PutAfter(side, mark->next ? mark->next : mark);
  }
  // This must be read before linking, which can change the head. If the mark is the head H, a new
  // side X lands right behind it and ends the non-permanent group: H, X, then the permanent ones.
  // A later Y goes between H and X, and the mark stays on X.
  const bool becomesMark = !mark || (!own && mark == list.Head());
  list.PutAfter(side, own || !mark ? nullptr : list.Head());
  if (becomesMark) mark = side;
}

/// Calls `action` for the sides of the contact that belong in a list.
template <class Action>
void ForEachListedSide(QORPolyOverlayContact* contact, Action action) {
  const int nbSides = contact->IsSingleSided() ? 1 : 2;
  for (int i = 0; i < nbSides; ++i)
    if (Side* const side = contact->GetSide(i); side->support) action(side->support, side);
}

}  // namespace

// By default the own contact goes to the head and another one right behind the head: with O first,
// adding X and then Y gives O, Y, X. Points on a bar are sorted by parameter even if the element
// has `InsertionOrder`.
void LinkSide(Element* element, Side* side) {
  const QORPolyOverlayContact* const contact = side->owner;
  SideList list(element, contact->GetDimension());
  if (element->IsBar() && contact->IsPoint()) return list.PutAfter(side, FindPlaceOnBar(list, side));
  if (element->flags & Element::InsertionOrder) return list.PutAfter(side, list.Last());

  const bool own = element->IsImplicit() ? contact->IsExplicitLink() : contact->IsSingleSided();
  if ((element->flags & Element::PermanentGroupOrder) && list.IsOfOwnDimension())
    return LinkInPermanentGroupOrder(element, list, side, own);
  list.PutAfter(side, own ? nullptr : list.Head());
}

void UnlinkSide(Element* element, Side* side) { SideList(element, side->owner->GetDimension()).Remove(side); }

void LinkSides(QORPolyOverlayContact* contact) { ForEachListedSide(contact, LinkSide); }

void UnlinkSides(QORPolyOverlayContact* contact) { ForEachListedSide(contact, UnlinkSide); }

void MoveOwnContactFirst(Element* element) {
  if (element->IsTriangle()) return;
  Side* const head = SideList(element, element->GetDimension()).Head();
  Side* own = head;
  while (own && !own->owner->IsSingleSided()) own = own->next;
  if (!own || own == head) return;
  UnlinkSide(element, own);
  LinkSide(element, own);
}

// Call it once the side counts as permanent. Unlinking first pulls the mark off the side if
// needed, and `LinkSide` then places it in the permanent group where the element keeps one.
void RelinkPermanentSide(Element* element, Side* side) {
  if (!side->IsPermanent()) return;
  UnlinkSide(element, side);
  LinkSide(element, side);
}

}  // namespace PolyOverlay
