// How the context adds, removes and changes points, segments and patches.

#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementTables.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayOverlappingTriangles.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlaySideLists.h"
#include "PolyOverlayTouchedCells.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayOperand.h"

using PolyOverlay::ElementObserver;

namespace {

/// Hangs the sides of a stored contact on their supports.
void Attach(QORPolyOverlayContact* contact) {
  // A point may rest on one support alone, so either support can be null here. Each operand is
  // flagged before the sides are linked.
  for (int i = 0; i < 2; ++i) {
    const QORPolyOverlayElement* const support = contact->GetSupport(i);
    QOR_ASSERT(!support || support->IsLive());
    if (support) support->cell->operand->flags |= QORPolyOverlayOperand::InContact;
  }
  PolyOverlay::LinkSides(contact);
}

/// Adds a multiplicity that is counted from the point `from` to that of the segment.
void AddMultiplicity(QORPolyOverlaySegment* segment, const QORPolyOverlayPoint* from, int multiplicity) {
  // The sign depends on the direction. A segment from A to B with multiplicity 1 that gets 2
  // counted from B ends at 1 - 2 = -1.
  segment->SetMultiplicity(segment->multiplicity + (segment->begin == from ? multiplicity : -multiplicity));
}

}  // namespace

// ---- Adding

HRESULT QORPolyBodyOverlay::AddPoint(const QORPolyOverlayPoint& prototype, QORPolyOverlayPoint*& point) {
  point = nullptr;
  if (!prototype.IsAttached()) return E_FAIL;
  // Any answer but S_OK leaves here, before linking and counting, so a record that was not newly
  // stored is not hung on its supports a second time.
  if (const HRESULT code = _tables->points.Insert(prototype, point); code != S_OK) return code;
  // The out parameter refers to the caller's variable. The local pointer keeps naming the new
  // record whatever happens to that variable while observers run.
  QORPolyOverlayPoint* const added = point;
  Attach(added);
  ++_nbPoints;
  // The state is a remembered answer of AreAllPointsConformal. One point off the tips disproves
  // it; a point between tips leaves it as it was.
  if (!added->IsBetweenTips()) SetState(AllPointsConformal, false);
  PolyOverlay::MarkSideCellsOfNewElement(added);
  NotifyObservers(&ElementObserver::AddPoint, added);
  return S_OK;
}

QORPolyOverlayPoint* QORPolyBodyOverlay::FindPoint(const QORPolyOverlayElement* a,
                                                   const QORPolyOverlayElement* b) const {
  // The lookup goes by the two supports, so a bare prototype is enough. The casts are there
  // because the sides hold non-const pointers; the prototype is not stored.
  QORPolyOverlayPoint prototype;
  prototype.side[0].support = const_cast<QORPolyOverlayElement*>(a);
  prototype.side[1].support = const_cast<QORPolyOverlayElement*>(b);
  return _tables->points.Find(prototype);
}

HRESULT QORPolyBodyOverlay::AddSegment(const QORPolyOverlaySegment& prototype,
                                       QORPolyOverlaySegment*& segment) {
  segment = nullptr;
  // Both ends must be stored already, because the new segment is linked to them further down.
  if (!prototype.IsAttached() || !prototype.begin->IsStored() || !prototype.end->IsStored()) return E_FAIL;
  // A segment from a point to itself is no error: the answer is S_FALSE and `segment` stays null.
  if (prototype.begin == prototype.end) return S_FALSE;
  // A segment with the same ends is reused and takes up the multiplicity. With A to B stored at 1,
  // adding B to A with 1 gives 1 - 1 = 0, and the record stays even then.
  if (_tables->segments.Insert(prototype, segment) == S_FALSE) {
    if (prototype.HasMultiplicity()) AddMultiplicity(segment, prototype.begin, prototype.multiplicity);
    return S_FALSE;
  }
  QORPolyOverlaySegment* const added = segment;
  Attach(added);
  added->LinkToPoints();
  ++_nbSegments;
  PolyOverlay::MarkSideCellsOfNewElement(added);
  // Observers come last, so they find the segment linked, counted and reachable from both ends.
  NotifyObservers(&ElementObserver::AddSegment, added);
  return S_OK;
}

HRESULT QORPolyBodyOverlay::AddPatch(const QORPolyOverlayPatch& prototype, QORPolyOverlayPatch*& patch) {
  patch = nullptr;
  // Once FreezePatches has succeeded, new patches are refused with E_FAIL, even where an equal one
  // is stored.
  if (HasState(PatchesFrozen) || !prototype.IsAttached()) return E_FAIL;
  if (const HRESULT code = _tables->patches.Insert(prototype, patch); code != S_OK) return code;
  QORPolyOverlayPatch* const added = patch;
  Attach(added);
  added->LinkSegments();
  ++_nbPatches;
  NotifyObservers(&ElementObserver::AddPatch, added);
  return S_OK;
}

// ---- Removing

HRESULT QORPolyBodyOverlay::RemovePoint(QORPolyOverlayPoint* point) {
  // A null or no longer stored point gives S_FALSE, which does not count as a failure. The
  // segments go first since they refer to the point; each RemoveSegment takes one out of the ring,
  // until the ring is empty.
  if (!point || !point->IsStored()) return S_FALSE;
  while (point->ring) RemoveSegment(point->ring);
  // Observers hear of the removal while the point is still stored and linked to its supports, so
  // they can still read it.
  NotifyObserversBackwards(&ElementObserver::RemovePoint, point);
  // Observers may neither remove the point themselves nor hang new segments on it during the call.
  QOR_ASSERT(point->IsStored() && !point->ring);
  PolyOverlay::UnlinkSides(point);
  _tables->points.Remove(point);
  --_nbPoints;
  return S_OK;
}

HRESULT QORPolyBodyOverlay::RemoveSegment(QORPolyOverlaySegment* segment) {
  // Patches refer to the segment, so the loop removes them before it. RemovePoint relies on this
  // cascade to clear a whole ring with its patches.
  if (!segment || !segment->IsStored()) return S_FALSE;
  while (segment->firstPatch) RemovePatch(segment->firstPatch);
  NotifyObserversBackwards(&ElementObserver::RemoveSegment, segment);
  QOR_ASSERT(segment->IsStored() && !segment->firstPatch);
  PolyOverlay::UnlinkSides(segment);
  // The ends have to be unlinked before the table lets go of the record, since the record is what
  // names them.
  segment->UnlinkFromPoints();
  _tables->segments.Remove(segment);
  --_nbSegments;
  return S_OK;
}

HRESULT QORPolyBodyOverlay::RemovePatch(QORPolyOverlayPatch* patch) {
  if (!patch || !patch->IsStored()) return S_FALSE;
  // Nothing hangs on a patch, so there is no cascade here. Observers still see it with its
  // segments and supports.
  NotifyObserversBackwards(&ElementObserver::RemovePatch, patch);
  PolyOverlay::UnlinkSides(patch);
  patch->UnlinkSegments();
  _tables->patches.Remove(patch);
  --_nbPatches;
  return S_OK;
}

HRESULT QORPolyBodyOverlay::RemoveContact(QORPolyOverlayContact* contact) {
  if (!contact) return S_FALSE;
  if (contact->IsPoint()) return RemovePoint(contact->AsPoint());
  return contact->IsSegment() ? RemoveSegment(contact->AsSegment()) : RemovePatch(contact->AsPatch());
}

// ---- Moving a side

QORPolyOverlayContact* QORPolyBodyOverlay::MoveSide(QORPolyOverlayCoelement* side,
                                                    QORPolyOverlayElement* element, const double* weights) {
  // Returns the record that stands for the contact afterwards. That may be another one, with this
  // one removed, so a caller must go on with the result and drop its old pointer and side.
  QORPolyOverlayContact* const contact = side->owner;
  QOR_ASSERT(contact->IsStored() && element);
  if (contact->IsPoint()) return MoveCopoint(static_cast<QORPolyCopoint*>(side), element, weights);
  if (side->support == element) return contact;

  const int number = side->IsSecondSide();
  if (QORPolyOverlaySegment* const segment = contact->AsSegment()) {
    // The change is tried on a copy first, so that the stored record stays as it is while the
    // table is searched.
    QORPolyOverlaySegment moved = *segment;
    moved.side[number].support = element;
    QORPolyOverlaySegment* const equal = _tables->segments.Find(moved);
    // The search may come back with the segment itself, as its ends have not changed. Only a
    // different record calls for a merge.
    if (equal && equal != segment) {
      AbsorbSegment(equal, segment, segment->begin);
      return equal;
    }
  } else {
    QORPolyOverlayPatch moved = *contact->AsPatch();
    moved.side[number].support = element;
    // The copy differs from the patch in one support, so a patch found here is another record and
    // makes this one superfluous.
    if (QORPolyOverlayPatch* const equal = _tables->patches.Find(moved)) {
      RemoveContact(contact);
      return equal;
    }
  }

  // The sides hang in lists of their supports, so they must leave the old list before `support`
  // changes. Attach then files both sides anew and flags the new operand.
  PolyOverlay::UnlinkSides(contact);
  side->support = element;
  Attach(contact);
  if (contact->IsPatch()) {
    // A patch is looked up by its supports too, so its place in the table has to follow the
    // change.
    _tables->patches.Refile(contact->AsPatch());
  } else {  // a segment is filed under its ends alone
    PolyOverlay::MarkSideCellsOfNewElement(contact);
    NotifyObservers(&ElementObserver::UpdateSegment, contact->AsSegment());
  }
  return contact;
}

// Moves one side of a point to another element. With `weights` the caller states where the side
// lies there; without them the old position is projected. Like MoveSide, it may return a different
// point.
QORPolyOverlayPoint* QORPolyBodyOverlay::MoveCopoint(QORPolyCopoint* side, QORPolyOverlayElement* element,
                                                     const double* weights) {
  QORPolyOverlayPoint* const point = side->GetPoint();
  QORPolyOverlayPoint* const equal = FindPoint(element, side->GetMate()->support);
  // Two points may not share the same pair of supports, so an existing one takes over the segments
  // of this one.
  if (equal && equal != point) {
    AbsorbPoint(equal, point);
    return equal;
  }

  // Observers are told before anything changes, with the side still on its old support and the new
  // element as an argument.
  NotifyObserversBackwards(&ElementObserver::PrepareUpdatePoint, side, element);
  // Copied now because the projection needs the position that the side had on its former support.
  const QORMathPoint position = side->GetPosition();
  PolyOverlay::UnlinkSides(point);
  if (weights) {
    // The weights are taken as given and the stored position is kept; `false` leaves out the
    // recomputation.
    side->SetSupportAndCoordinates(element, weights, false);
  } else {
    // ProjectOnSupport sets the position, which clears FollowsSupports in the point. Moving a side
    // should not change that, so the flags are put back.
    const unsigned flags = point->flags;
    side->SetSupport(element);
    side->ProjectOnSupport(position);
    point->flags = flags;
  }
  // The point is found by its supports, so it must be filed anew before anyone searches for it.
  _tables->points.Refile(point);
  Attach(point);
  if (!point->IsBetweenTips()) SetState(AllPointsConformal, false);
  PolyOverlay::MarkSideCellsOfNewElement(point);
  NotifyObservers(&ElementObserver::ReactUpdatePoint, point);
  return point;
}

/// Hands the segments of `source` over to `target`, with their supports and patches, and removes `source`.
void QORPolyBodyOverlay::AbsorbPoint(QORPolyOverlayPoint* target, QORPolyOverlayPoint* source) {
  NotifyObserversBackwards(&ElementObserver::PreparePointSubstitution, target, source);
  // Every branch takes the segment out of the ring of `source`, by removal, absorption or
  // relinking. That is what ends the loop.
  while (QORPolyOverlaySegment* const segment = source->ring) {
    QORPolyOverlaySegment moved = *segment;
    (moved.begin == source ? moved.begin : moved.end) = target;
    // A segment between the two points would shrink to nothing, so it goes, along with its
    // patches.
    if (moved.begin == moved.end) {
      RemoveSegment(segment);
    } else if (QORPolyOverlaySegment* const equal = _tables->segments.Find(moved)) {
      // `moved.begin` is the end of the equal segment that matches the start of the absorbed one,
      // as AbsorbSegment needs for the sign.
      AbsorbSegment(equal, segment, moved.begin);
    } else {
      // The rings are those of the old ends, so unlinking must come before the ends are replaced,
      // and linking and filing after it.
      segment->UnlinkFromPoints();
      segment->begin = moved.begin;
      segment->end = moved.end;
      segment->LinkToPoints();
      _tables->segments.Refile(segment);
      NotifyObservers(&ElementObserver::UpdateSegment, segment);
    }
  }
  // The ring is empty by now, so this removes the point alone and no segment that was handed over.
  RemovePoint(source);
  NotifyObservers(&ElementObserver::ReactPointSubstitution, target);
}

/// Hands the multiplicity and the patches of `source` over to `target`, and removes `source`. `from` is the
/// end of `target` at which `source` begins.
void QORPolyBodyOverlay::AbsorbSegment(QORPolyOverlaySegment* target, QORPolyOverlaySegment* source,
                                       const QORPolyOverlayPoint* from) {
  // If `target` runs from T to A with 1 and `source` from A to the absorbed point with 2, `from`
  // is A, the end of `target`, and the result is 1 - 2 = -1.
  if (source->HasMultiplicity()) AddMultiplicity(target, from, source->multiplicity);
  target->flags |= source->flags & QORPolyOverlaySegment::Detected;
  while (QORPolyOverlayPatch* const patch = source->firstPatch) {
    // A copy with the segment exchanged shows whether `target` would get a patch that is already
    // stored. If so, this one is removed, otherwise it is handed over. Both ways shorten the list
    // of `source`.
    QORPolyOverlayPatch moved = *patch;
    moved.EraseSegment(source);
    moved.InsertSegment(target);
    if (_tables->patches.Find(moved)) {
      RemovePatch(patch);
      continue;
    }
    source->UnlinkPatch(patch);
    patch->EraseSegment(source);
    patch->InsertSegment(target);
    target->LinkPatch(patch);
  }
  // No patch is left on `source`, so the cascade in RemoveSegment has nothing to take along.
  RemoveSegment(source);
}

HRESULT QORPolyBodyOverlay::MergePoints(QORPolyOverlayPoint* target, QORPolyOverlayPoint* source) {
  if (!target || !source || target == source) return S_FALSE;
  // Unlike AbsorbPoint, this does not relink segments. Each is removed together with its patches,
  // and a segment is then requested between `target` and the far end.
  NotifyObserversBackwards(&ElementObserver::PreparePointSubstitution, target, source);
  while (source->ring) {
    // A copy, because the flags and multiplicity are still needed after the record has been
    // removed.
    const QORPolyOverlaySegment former = *source->ring;
    QORPolyOverlayPoint* const other = former.GetOtherPoint(source);
    RemoveSegment(source->ring);
    // A segment between the two merged points has no successor.
    if (other == target) continue;

    QORPolyOverlaySegment* segment = nullptr;
    if (const HRESULT code = AddSegmentBetweenPoints(target, other, nullptr, nullptr, false, segment);
        FAILED(code))
      return code;
    if (!segment) continue;
    segment->flags |= former.flags & QORPolyOverlaySegment::Detected;
    // The count is carried over in its old direction. A former segment from A to `source` with 2
    // is counted from A, so a new one from `target` to A gets -2.
    if (former.HasMultiplicity())
      AddMultiplicity(segment, former.begin == source ? target : other, former.multiplicity);
  }
  RemovePoint(source);
  NotifyObservers(&ElementObserver::ReactPointSubstitution, target);
  return S_OK;
}

// ---- All contacts at once

bool QORPolyBodyOverlay::AreAllPointsConformal() {
  // A full walk is needed only while the state is unset. AddPoint and MoveCopoint clear it for a
  // point off the tips; a removal cannot make the answer false. Without points the answer is true.
  if (HasState(AllPointsConformal)) return true;
  for (const QORPolyOverlayPoint* point : Points())
    if (!point->IsBetweenTips()) return false;
  SetState(AllPointsConformal, true);
  return true;
}

HRESULT QORPolyBodyOverlay::FreezePatches() {
  // Without patches the state is not set, so patches can still be added afterwards.
  if (_nbPatches == 0) return S_OK;
  const HRESULT code = Poly::Overlay::ProcessOverlappingTriangles(*this, /*removePatches=*/true);
  // After a failure the context stays open for new patches.
  if (SUCCEEDED(code)) SetState(PatchesFrozen, true);
  return code;
}

HRESULT QORPolyBodyOverlay::UpgradeContactsAsPermanent(std::span<QORPolyOverlayContact* const> contacts) {
  // Contacts to be removed are gathered first, since removing them at once would change the tables
  // while they are walked.
  PolyOverlay::KeySet<QORPolyOverlayContact*> degenerate;
  const auto upgrade = [&](QORPolyOverlayContact* contact) {
    // The given contacts are met again in the walks through the tables; those made permanent by
    // then are skipped.
    if (!contact || !contact->IsStored() || contact->IsPermanent()) return;
    if (PolyOverlay::IsPermanentCandidate(contact, /*allowImplicit=*/false)) return contact->SetPermanent();
    // What cannot become permanent is dropped only if it lies between tips and at least one
    // support is degenerated. Other contacts stay as they are.
    if (contact->IsBetweenTips() && (PolyOverlay::IsElementDegenerated(contact->GetSupport(0)) ||
                                     PolyOverlay::IsElementDegenerated(contact->GetSupport(1))))
      degenerate.Insert(contact);
  };
  for (QORPolyOverlayContact* contact : contacts) upgrade(contact);
  for (QORPolyOverlayPoint* point : Points()) upgrade(point);
  for (QORPolyOverlaySegment* segment : Segments()) upgrade(segment);
  for (QORPolyOverlayPatch* patch : Patches()) upgrade(patch);
  for (QORPolyOverlayContact* contact : degenerate)
    if (const HRESULT code = RemoveContact(contact); FAILED(code)) return code;
  return S_OK;
}
