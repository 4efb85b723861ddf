/*
 * Answers questions about a contact from its two sides and supports, makes contacts permanent, and
 * links sides into doubly linked lists. The rules differ between points, segments and patches, and
 * a segment often passes the question on to its end points. Permanence affects the place of a side
 * in the list of its support, so it has to be set through SetPermanent and not by writing the
 * flag.
 */
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlaySideLists.h"

QORPolyOverlayCoelement* QORPolyOverlayContact::GetSide(int i) {
  if (IsPoint()) return &AsPoint()->side[i];
  if (IsSegment()) return &AsSegment()->side[i];
  return &static_cast<QORPolyOverlayPatch*>(this)->side[i];
}

const QORPolyOverlayCoelement* QORPolyOverlayContact::GetSide(int i) const {
  return const_cast<QORPolyOverlayContact*>(this)->GetSide(i);
}

QORPolyOverlayElement* QORPolyOverlayContact::GetSupport(int i) const { return GetSide(i)->support; }

QORPolyOverlayCoelement* QORPolyOverlayContact::GetOtherSide(const QORPolyOverlayCoelement* side) {
  // Anything that is not side 0 is taken for side 1, so the caller must pass a side of this
  // contact.
  return GetSide(side == GetSide(0) ? 1 : 0);
}

// Also true when both supports are null, as can happen with a segment.
bool QORPolyOverlayContact::IsSingleSided() const { return GetSupport(0) == GetSupport(1); }

bool QORPolyOverlayContact::IsBetweenTips() const {
  if (IsPatch() || !GetSupport(0) || !GetSupport(1)) return false;
  if (IsPoint()) return GetSupport(0)->IsTip() && GetSupport(1)->IsTip();
  return IsAttached() && AsSegment()->begin->IsBetweenTips() && AsSegment()->end->IsBetweenTips();
}

bool QORPolyOverlayContact::IsAttached() const {
  // A point needs one support, a patch needs both, and a segment needs its two ends but no
  // support.
  if (IsPoint()) return GetSupport(0) || GetSupport(1);
  if (IsSegment()) return AsSegment()->begin && AsSegment()->end;
  return GetSupport(0) && GetSupport(1);
}

void QORPolyOverlayContact::SetPermanent() {
  if (IsPermanent()) return;
  flags |= Permanent;
  if (QORPolyOverlayPoint* const point = AsPoint()) {
    // A permanent point gives up its own position.
    point->position = QORMathPoint();
    flags &= ~QORPolyOverlayPoint::OwnPosition;
  }
  if (!IsStored()) return;
  // A single-sided contact stands in the list of its support once, so relinking its second side as
  // well would be wrong.
  const int nbListedSides = IsSingleSided() ? 1 : 2;
  for (int i = 0; i < nbListedSides; ++i)
    if (GetSupport(i)) PolyOverlay::RelinkPermanentSide(GetSupport(i), GetSide(i));
}

void QORPolyOverlayContact::UpdateFlags(const QORPolyOverlayContact* other) {
  if (!IsPermanent() && other->IsPermanent() &&
      PolyOverlay::IsPermanentCandidate(this, /*allowImplicit=*/true))
    SetPermanent();
  // Links and permanence decide the places in the lists, so they are never just copied.
  constexpr unsigned classification = 0x980;
  // The bits of the mask are replaced, not merged: one that is clear in `other` is cleared here
  // too. All remaining flags stay.
  flags = (flags & ~classification) | (other->flags & classification);
}

bool QORPolyOverlayCoelement::IsConformal() const {
  if (!support || owner->IsPatch()) return false;
  if (owner->IsPoint()) return support->IsTip();
  const auto onTip = [](const QORPolyCopoint* end) { return end && end->IsConformal(); };
  const auto* const side = static_cast<const QORPolyCosegment*>(this);
  // A segment's side is conformal on a bar if both its ends lie on tips on that same side.
  return support->IsBar() && onTip(side->GetBeginCopoint()) && onTip(side->GetEndCopoint());
}

void QORPolyOverlayCoelement::SetSupport(QORPolyOverlayElement* element) {
  support = element;
  if (!owner->IsPoint()) return;
  unsigned& known = static_cast<QORPolyCopoint*>(this)->known;
  // Weights refer to the vertices of the old support. A tip has just one vertex, so there they are
  // known at once. The lists are not touched; the caller must unlink before and link after.
  known &= ~QORPolyCopoint::WeightsKnown;
  if (element && element->IsTip()) known |= QORPolyCopoint::WeightsKnown;
}

QORPolyOverlayCoelement* QORPolyOverlayCoelement::LinkAfter(QORPolyOverlayCoelement* anchor) {
  previous = anchor;
  next = anchor ? anchor->next : nullptr;
  if (previous) previous->next = this;
  if (next) next->previous = this;
  // Null means that the side is now the last one. A null anchor leaves it without neighbours.
  return next;
}

QORPolyOverlayCoelement* QORPolyOverlayCoelement::LinkBefore(QORPolyOverlayCoelement* anchor) {
  next = anchor;
  previous = anchor ? anchor->previous : nullptr;
  if (previous) previous->next = this;
  if (next) next->previous = this;
  // Null means that the side is now the first one, so whoever keeps the head of the list has to
  // update it.
  return previous;
}

void QORPolyOverlayCoelement::Unlink() {
  // The neighbours are joined before the own links are cleared. A head that points to this side is
  // not corrected here.
  if (previous) previous->next = next;
  if (next) next->previous = previous;
  previous = nullptr;
  next = nullptr;
}
