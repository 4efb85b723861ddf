/*
 * Visits the members of permanent clusters, by element or by key, and the reference tips and bars
 * around them. Members read from contact lists are gathered before the visitor runs, so it may
 * change contacts without upsetting the walk. A failure code from the visitor ends the visit and
 * is handed back to the caller, which also makes it a way to stop early.
 */
#include "PolyOverlayPermanentMates.h"

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeySetWithIterator.h"
#include "PolyOverlayMateCorrespondence.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentTriangles.h"

namespace PolyOverlay {

HRESULT IterateOnContactMatesTip(QORPolyOverlayTip* tip, TipAction visitor) {
  return VisitUntilFailure(GetPermanentCluster(tip), visitor);
}

HRESULT IterateOnContactMatesBar(QORPolyOverlayBar* bar, BarAction visitor) {
  return VisitUntilFailure(GetPermanentCluster(bar), visitor);
}

HRESULT IterateOnContactMatesTriangle(QORPolyOverlayTriangle* triangle,
                                      Poly::FunctionRef<HRESULT(QORPolyOverlayTriangle*)> visitor) {
  return VisitUntilFailure(GetPermanentCluster(triangle), visitor);
}

HRESULT IterateThroughPermanentMates(const QORPolyBodyOverlay& overlay, const Tip& key,
                                     TipKeyVisitor visitor) {
  Poly::SmallVector<Tip, 8> members;
  if (const QORPolyOverlayTip* const tip = FindTip(overlay, key))
    ForEachPermanentMate(
        tip, [&](QORPolyOverlayTip* mate, QORPolyOverlayCoelement*) { members.push_back(Tip(mate)); });
  // The key itself comes last, and is visited even if it has no tip in the overlay.
  members.push_back(key);
  return VisitUntilFailure(members, visitor);
}

// Passes the orientation of the patch along with each mate, so the visitor knows how it lies
// relative to the given triangle, which itself comes last with sign 1.
HRESULT IterateThroughPermanentMateTriangles(const QORPolyBodyOverlay& overlay, const Triangle& key,
                                             Poly::FunctionRef<HRESULT(const Triangle&, int sign)> visitor) {
  struct Member {
    Triangle key;
    int sign;
  };
  Poly::SmallVector<Member, 4> members;
  if (const QORPolyOverlayTriangle* const triangle = FindTriangle(overlay, key))
    ForEachPermanentMate(triangle, [&](QORPolyOverlayTriangle* mate, QORPolyOverlayCoelement* side) {
      members.push_back({Triangle(mate), GetPatchOrientation(side->owner->AsPatch())});
    });
  members.push_back({key, 1});
  return VisitUntilFailure(members, [&](const Member& member) { return visitor(member.key, member.sign); });
}

HRESULT IterateOnPermanentMateCopoints(QORPolyOverlayTip* tip,
                                       Poly::FunctionRef<HRESULT(QORPolyCopoint*)> visitor) {
  Poly::SmallVector<QORPolyCopoint*, 8> farSides;
  for (QORPolyOverlayCoelement* side = GetPermanentContacts(tip); side; side = side->next)
    if (side->IsPermanent()) farSides.push_back(static_cast<QORPolyCopoint*>(side)->GetMate());
  return VisitUntilFailure(farSides, visitor);
}

HRESULT IterateThroughRefPermanentTip(const QORPolyBodyOverlay& overlay, const Tip& key,
                                      TipKeyVisitor visitor) {
  // Neighbours of different members are often tied to each other. They share one reference, and
  // the set reduces them to a single visit.
  KeySet<Tip> references;
  IterateThroughPermanentMates(overlay, key, [&](const Tip& member) {
    for (const Tip& neighbour : KeySetWithIterator(overlay, member))
      references.Insert(GetPermanentRefKey(overlay, neighbour));
    // The visitor is not called until all members are done, so this walk has nothing to stop for.
    return S_OK;
  });
  return VisitUntilFailure(references, visitor);
}

HRESULT IterateThroughRefPermanentBar(const QORPolyBodyOverlay& overlay, const Tip& key,
                                      BarKeyVisitor visitor) {
  // Triangles next to each other around the tip share a corner, which would otherwise be reported
  // twice.
  KeySet<Tip> references;
  IterateThroughRefPermanentTriangles(overlay, key,
                                      [&](const Triangle&, const Tip& second, const Tip& third) {
                                        references.Insert(second);
                                        references.Insert(third);
                                        return S_OK;
                                      });
  // GetPermanentRef gives a null key when it finds no bar, and that key is passed on, so the
  // visitor has to cope with it.
  return VisitUntilFailure(
      references, [&](const Tip& neighbour) { return visitor(GetPermanentRef(overlay, key, neighbour)); });
}

// Tries the tips of both clusters against each other, as a bar may run between any two of them:
// with 2 tips at a and 3 at b that makes 6 pairs.
HRESULT IterateThroughAllMinBarPermCluster(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b,
                                           BarKeyVisitor visitor) {
  KeySet<Bar> seen;
  // Holds the visitor's latest code outside the nested walks. It is what the function returns,
  // S_OK if no bar was met.
  HRESULT result = S_OK;
  const auto visitOnce = [&](const Bar& bar) {
    // Insert returns S_OK for a new key. A bar met before is not visited again and just repeats
    // the latest code.
    if (seen.Insert(bar) == S_OK) result = visitor(bar);
    return result;
  };
  IterateThroughPermanentMates(overlay, a, [&](const Tip& atA) {
    return IterateThroughPermanentMates(
        overlay, b, [&](const Tip& atB) { return IterateThroughMinBars(overlay, atA, atB, visitOnce); });
  });
  return result;
}

}  // namespace PolyOverlay
