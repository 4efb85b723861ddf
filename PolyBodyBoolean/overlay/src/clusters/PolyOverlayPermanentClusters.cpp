/*
 * Tells whether elements are tied by permanent contacts, which member of a cluster lies on a given
 * element, and which one stands for the cluster. The latter, the reference, is the member with the
 * lowest key, so tied elements agree on it. The search goes one contact deep and therefore relies
 * on each member being tied directly to the others. Keys without an element get an answer too,
 * mostly their canonical form.
 */
#include "PolyOverlayPermanentClusters.h"

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

// The search starts with the element itself, so one without mates is its own reference. Members
// with keys 7, 3 and 5 all come to 3.
template <class Key, class Element>
std::pair<Key, Element*> FindReference(Element* element) {
  std::pair<Key, Element*> reference(Key(element), element);
  ForEachPermanentMate(element, [&](Element* mate, QORPolyOverlayCoelement*) {
    const Key key(mate);
    if (key < reference.first) reference = {key, mate};
  });
  return reference;
}

// Only the contacts of a are walked. Passing one element twice finds a permanent contact that has
// it on both sides.
QORPolyOverlayContact* FindPermanentContact(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) {
  if (!a || !b) return nullptr;
  for (const QORPolyOverlayCoelement* side = GetPermanentContacts(a); side; side = side->next)
    if (side->IsPermanent() && side->GetMate()->support == b) return side->owner;
  return nullptr;
}

template <class Element>
Element* FindMemberOn(Element* element, const QORPolyOverlayElement* on) {
  // The element itself is preferred, and null comes back as null.
  if (!element || IsSameOrSubElement(GetExplicitElement(element), on)) return element;
  for (Element* const member : GetPermanentCluster(element))
    if (member->IsImplicit() == element->IsImplicit() && IsSameOrSubElement(GetExplicitElement(member), on))
      return member;
  return nullptr;
}

}  // namespace

bool HasPermanentFlag(const QORPolyOverlayContact* contact) { return contact->IsPermanent(); }

bool HasPermanentMate(const QORPolyOverlayElement* element) {
  if (!element) return false;
  // Single-sided contacts are passed over, as they lead to no other element.
  for (const QORPolyOverlayCoelement* side = GetPermanentContacts(element); side; side = side->next)
    if (side->IsPermanent() && !side->owner->IsSingleSided()) return true;
  return false;
}

QORPolyOverlayPoint* FindPermanentPoint(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
  return static_cast<QORPolyOverlayPoint*>(FindPermanentContact(a, b));
}

QORPolyOverlaySegment* FindPermanentSegment(const QORPolyOverlayBar* a, const QORPolyOverlayBar* b) {
  return static_cast<QORPolyOverlaySegment*>(FindPermanentContact(a, b));
}

QORPolyOverlayTip* GetPermanentTipOnElement(QORPolyOverlayTip* tip, const QORPolyOverlayElement* on) {
  return FindMemberOn(tip, on);
}

QORPolyOverlayBar* GetPermanentBarOnElement(QORPolyOverlayBar* bar, const QORPolyOverlayElement* on) {
  return FindMemberOn(bar, on);
}

Tip GetPermanentRefKey(const QORPolyBodyOverlay& overlay, const Tip& key) {
  return GetPermanentRefKeyAndTip(overlay, key).first;
}

Bar GetPermanentRefKey(const QORPolyBodyOverlay& overlay, const Bar& key) {
  QORPolyOverlayBar* const bar = FindBar(overlay, key);
  // A bar that does not exist in the overlay has no contacts to follow, so its canonical key has
  // to do.
  return bar ? FindReference<Bar>(bar).first : GetCanonicalBar(overlay, key);
}

Triangle GetPermanentRefKey(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  QORPolyOverlayFace* const face = overlay.GetFace(key.cellId);
  // A cell that is not a face has no triangle records, and the key stands for itself.
  return face ? GetPermanentRefKeyOfTriangle(face, key.triangle) : key;
}

Triangle GetPermanentRefKeyOfTriangle(QORPolyOverlayFace* face, int triangle) {
  QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
  // A triangle without a record or patches has no mates to compare with, and one out of play is
  // not to be replaced by a mate. All of them are their own reference.
  if (!record || !record->patches || !IsInPlay(face, triangle)) return Triangle(face->id, triangle);
  return FindReference<Triangle>(record).first;
}

QORPolyOverlayTip* GetPermanentRefElement(QORPolyOverlayTip* tip) {
  return tip ? FindReference<Tip>(tip).second : nullptr;
}

QORPolyOverlayBar* GetPermanentRefElement(QORPolyOverlayBar* bar) {
  return bar ? FindReference<Bar>(bar).second : nullptr;
}

std::pair<Tip, QORPolyOverlayTip*> GetPermanentRefKeyAndTip(const QORPolyBodyOverlay& overlay,
                                                            const Tip& key) {
  QORPolyOverlayTip* const tip = FindTip(overlay, key);
  // The pointer is null when the key has no tip, while the key of the pair is still usable.
  return tip ? FindReference<Tip>(tip) : std::pair(GetCanonicalTip(overlay, key), tip);
}

bool IsPermanentRef(QORPolyOverlayFace* face, int triangle) {
  return GetPermanentRefKeyOfTriangle(face, triangle) == Triangle(face->id, triangle);
}

bool IsPermanentRef(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return GetPermanentRefKey(overlay, key) == key;
}

// Takes the first bar that the iteration offers between the clusters of a and b and returns its
// reference. The key is null if there is no such bar, which callers have to expect.
Bar GetPermanentRef(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b) {
  Bar first;
  IterateThroughAllMinBarPermCluster(overlay, a, b, [&](const Bar& bar) {
    first = bar;
    return E_FAIL;  // ends the iteration
  });
  return first.IsNull() ? first : GetPermanentRefKey(overlay, first);
}

// The dimension of the cell counts before the key, so a tip on an edge wins over one in a face
// even if its key is higher.
Tip GetLowestCellPermanentTipKey(const QORPolyBodyOverlay& overlay, const Tip& key) {
  QORPolyOverlayTip* lowest = FindTip(overlay, key);
  if (!lowest) return GetCanonicalTip(overlay, key);
  const auto getRank = [](const QORPolyOverlayTip* tip) {
    return std::pair(tip->cell->GetDimension(), Tip(tip));
  };
  // The cluster is fetched once, before the loop, so changing lowest inside does not change what
  // is walked.
  for (QORPolyOverlayTip* const member : GetPermanentCluster(lowest))
    if (getRank(member) < getRank(lowest)) lowest = member;
  return Tip(lowest);
}

}  // namespace PolyOverlay
