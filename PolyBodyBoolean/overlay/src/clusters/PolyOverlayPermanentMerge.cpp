// In a permanent cluster each member is tied to every other one, so that a look at one of them finds all. To
// join two clusters therefore takes a contact for each pair of members, which is cheap only as long as few
// elements coincide.
//
// A *tie* is the permanent point between two tips. Bars are joined between the ties of their ends, and
// triangles between those of their corners, so the tips have to be joined first.

#include "PolyOverlayPermanentMerge.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayMateCorrespondence.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

// If the clusters overlap, the set holds the shared members once. It is complete before the
// callers start to add contacts.
template <class Element>
KeySet<Element*> GetMembersOfBoth(Element* a, Element* b) {
  KeySet<Element*> members;
  for (Element* const start : {a, b})
    for (Element* const member : GetPermanentCluster(start)) members.Insert(member);
  return members;
}

/// Returns the permanent point of two tips; one tip gets its own point.
QORPolyOverlayPoint* GetTie(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
  // Two different tips are only looked up, not joined: null tells the caller that they have not
  // been tied yet.
  if (a != b) return FindPermanentPoint(a, b);
  QORPolyOverlayPoint* own = nullptr;
  // A tip shared by both bars still needs a point for a segment to end at, so its own is created
  // if need be and marked permanent.
  if (a) overlay.GetOrAddPointOfElement(a, own);
  if (own) own->SetPermanent();
  return own;
}

/// Returns the end of b that is at the place of a's first end, or 1 when neither is. Ties go before places:
/// implicit tips that are tied may still differ by their rounding.
int GetMatchingEnd(const QORPolyOverlayBar* a, const QORPolyOverlayBar* b) {
  const auto areTied = [&](int i, int j) {
    return a->GetTip(i) == b->GetTip(j) || FindPermanentPoint(a->GetTip(i), b->GetTip(j));
  };
  // Both ends have to be tied for a match. A result of 1 means that the bars run in opposite
  // directions.
  for (const int end : {0, 1})
    if (areTied(0, end) && areTied(1, 1 - end)) return end;
  return AreTipsAtOnePlace(a->GetTip(0), b->GetTip(0)) ? 0 : 1;
}

/// Returns the permanent segment along a side that two triangles share, between the ties of its two corners.
QORPolyOverlaySegment* TieSharedSide(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* bar,
                                     QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end) {
  // The point with the lower id comes first, whichever way the side is walked.
  if (end->id < begin->id) std::swap(begin, end);
  // Such a bar gets no new segment. If it has no permanent one yet, the result is null and the
  // merge of the triangles fails.
  if (bar->IsImplicit() || IsBarDegenerated(bar)) return FindPermanentSegment(bar, bar);
  QORPolyOverlaySegment* segment = nullptr;
  overlay.AddSegmentOnElements(bar, bar, begin, end, segment);
  if (segment) segment->SetPermanent();
  return segment;
}

bool IsPointCandidate(const QORPolyOverlayPoint* point, bool allowImplicit) {
  for (const QORPolyCopoint& side : point->side)
    if (!side.support || (!allowImplicit && side.support->IsImplicit())) return false;
  // A single-sided point has nothing to compare. Otherwise both sides have to be tips at exactly
  // equal positions.
  if (point->IsSingleSided()) return true;
  return point->IsBetweenTips() && point->side[0].GetPosition() == point->side[1].GetPosition();
}

// Different positions settle it. Equal ones may still belong to two tips that AreTipsAtOnePlace
// tells apart, which counts as length; if an end is no tip, equal positions mean none.
bool HasLength(const QORPolyOverlaySegment* segment) {
  const QORPolyCopoint &begin = segment->begin->side[0], &end = segment->end->side[0];
  if (begin.GetPosition() != end.GetPosition()) return true;
  const QORPolyOverlayTip *const first = GetTipOfSide(&begin), *const second = GetTipOfSide(&end);
  return first && second && first->position == second->position && !AreTipsAtOnePlace(first, second);
}

bool IsSegmentCandidate(const QORPolyOverlaySegment* segment, bool allowImplicit) {
  if (!segment->begin || !segment->end) return false;
  const bool isSingleSided = segment->IsSingleSided();
  for (const QORPolyCosegment& side : segment->side) {
    if (!side.support) return false;
    // Without implicit elements, a two-sided segment has to lie on bars on both sides, while a
    // single-sided one may lie on another kind of element.
    if (!allowImplicit && (side.support->IsImplicit() || !(isSingleSided || side.support->IsBar())))
      return false;
  }
  // The end points of a single-sided segment are not tested, just the distance between them.
  const bool endsAgree =
      isSingleSided || (segment->IsBetweenTips() && IsPointCandidate(segment->begin, allowImplicit) &&
                        IsPointCandidate(segment->end, allowImplicit));
  return endsAgree && HasLength(segment);
}

bool IsPatchCandidate(const QORPolyOverlayPatch* patch) {
  // A permanent patch covers two whole triangles, hence the three segments and a triangle on both
  // sides.
  if (patch->border.Size() != 3 || !GetTriangleOfSide(&patch->side[0]) || !GetTriangleOfSide(&patch->side[1]))
    return false;
  return std::all_of(patch->border.begin(), patch->border.end(),
                     [](const QORPolyOverlaySegment* segment) { return IsSegmentCandidate(segment, false); });
}

template <class Element>
HRESULT RemoveContactsOnDegenerateMembers(Element* element) {
  return VisitUntilFailure(GetPermanentCluster(element), [](Element* member) {
    HRESULT result = S_OK;
    if (!IsElementDegenerated(member)) return result;
    // Removing a contact changes the list, so the head is read anew each time. Any code but S_OK
    // ends the loop, as a head that stays would keep it running forever.
    while (result == S_OK && GetContactList(member))
      result = member->GetOverlay()->RemoveContact(GetContactList(member)->owner);
    return result;
  });
}

}  // namespace

HRESULT AddPermanentPoint(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                          QORPolyOverlayPoint*& point) {
  const HRESULT result = overlay.AddPointOnElements(a, b, point);
  // The mark goes on whichever point comes back, even along with a failure code.
  if (point) point->SetPermanent();
  return result;
}

// Joins two bars between the ties of their ends. If b is reversed, the segment begins at the tie
// of a's end 0 with b's end 1. The ends must be tied beforehand, and without both ties nothing is
// added.
HRESULT AddPermanentSegment(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b,
                            QORPolyOverlaySegment*& segment) {
  segment = nullptr;
  if (!a || !b) return E_FAIL;
  const int matching = GetMatchingEnd(a, b);
  QORPolyOverlayPoint* const begin = GetTie(overlay, a->GetTip(0), b->GetTip(matching));
  QORPolyOverlayPoint* const end = GetTie(overlay, a->GetTip(1), b->GetTip(1 - matching));
  if (!begin || !end) return E_FAIL;
  const HRESULT result = overlay.AddSegmentOnElements(a, b, begin, end, segment);
  if (segment) segment->SetPermanent();
  return result;
}

HRESULT MergePermanentCluster(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
  // Tips are merged only at exactly equal positions, with no tolerance.
  if (!a || !b || a->position != b->position) return E_FAIL;
  // One tie is proof enough that the clusters are joined, because members are tied to each other
  // without gaps.
  if (a == b || FindPermanentPoint(a, b)) return S_OK;

  const KeySet<QORPolyOverlayTip*> members = GetMembersOfBoth(a, b);
  HRESULT result = S_OK;
  QORPolyOverlayPoint* point = nullptr;
  // Clusters of 2 and 3 tips make 5 members and 10 pairs. Of these 1 + 3 are tied already, and 6
  // are new.
  for (unsigned i = 0; i < members.Size(); ++i)
    for (unsigned j = i + 1; j < members.Size() && SUCCEEDED(result); ++j)
      result = AddPermanentPoint(overlay, members[i], members[j], point);
  return result;
}

HRESULT MergePermanentCluster(QORPolyBodyOverlay& overlay, QORPolyOverlayBar* a, QORPolyOverlayBar* b) {
  if (!a || !b) return E_FAIL;
  // Bars may run either way. Ends (4, 9) and (9, 4) match with 1, while (4, 9) and (4, 7) pass the
  // first comparison and fail the second.
  const int matching = a->end[0] == b->end[0] ? 0 : 1;
  if (a->end[0] != b->end[matching] || a->end[1] != b->end[1 - matching]) return E_FAIL;
  if (a == b || FindPermanentSegment(a, b)) return S_OK;
  return ConnectBarsPermanently(overlay, GetMembersOfBoth(a, b));
}

HRESULT ConnectBarsPermanently(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayBar* const> bars) {
  HRESULT result = S_OK;
  bool isCollapsed = false;
  for (std::size_t i = 0; i < bars.size() && SUCCEEDED(result); ++i) {
    // Empty entries are allowed, so a list made from keys needs no sorting out first.
    if (!bars[i]) continue;
    // Once set, the flag stays: the first degenerate bar and those after it are removed from the
    // overlay instead of being joined. The result can still be S_OK, so callers have to check
    // whether their bars are alive.
    isCollapsed = isCollapsed || IsBarDegenerated(bars[i]);
    if (isCollapsed) {
      result = overlay.RemoveElement(bars[i]);
      continue;
    }
    QORPolyOverlaySegment* segment = nullptr;
    for (std::size_t j = i + 1; j < bars.size() && SUCCEEDED(result); ++j)
      if (bars[j] && bars[j] != bars[i]) result = AddPermanentSegment(overlay, bars[i], bars[j], segment);
  }
  return result;
}

HRESULT ConnectBarKeysPermanently(QORPolyBodyOverlay& overlay, std::span<const Bar> keys) {
  KeySet<QORPolyOverlayBar*> bars;
  // Missing bars are created, and keys that lead to the same bar count once.
  for (const Bar& key : keys) bars.Insert(GetOrCreateBar(overlay, key));
  return ConnectBarsPermanently(overlay, bars);
}

// Matches the corners of two triangles by their ties, joins the three pairs of sides, and puts a
// permanent patch between the segments. The corners must have been tied before. A failure halfway
// leaves the bars and segments made up to then in place.
HRESULT MergePermanentTriangles(QORPolyOverlayTriangle* a, QORPolyOverlayTriangle* b) {
  if (!a || !b || !a->cell) return E_FAIL;
  QORPolyBodyOverlay& overlay = *a->GetOverlay();
  QORPolyOverlayTip *cornersA[3] = {}, *cornersB[3] = {};
  GetOrCreateTriangleTips(a, cornersA);
  GetOrCreateTriangleTips(b, cornersB);

  QORPolyOverlayPoint* ties[3];
  int cornerOfB[3];
  for (int i = 0; i < 3; ++i) {
    // This is the side of the tie that lies on a corner of b. Its point serves as the end of the
    // segments below.
    const QORPolyCopoint* const onB = GetPermanentCopointMateAtTips(cornersA[i], b);
    if (!onB) return E_FAIL;
    ties[i] = onB->GetPoint();
    cornerOfB[i] = onB->support == cornersB[0] ? 0 : onB->support == cornersB[1] ? 1 : 2;
  }
  // Two corners of a at one corner of b would fold the triangle, and no patch could have three
  // proper sides.
  if (cornerOfB[0] == cornerOfB[1] || cornerOfB[1] == cornerOfB[2] || cornerOfB[2] == cornerOfB[0])
    return E_FAIL;

  QORPolyOverlayPatch prototype;
  prototype.side[0].SetSupport(a);
  prototype.side[1].SetSupport(b);
  for (int i = 0; i < 3; ++i) {
    const int next = (i + 1) % 3;
    // Side k runs from corner k to the next one. With corners {0, 2, 1}, side 0 of a lies between
    // corners 0 and 2 of b; as 1 does not equal 2, the pair is reversed there and the side of b is
    // number 2.
    const int sideOfB = (cornerOfB[i] + 1) % 3 == cornerOfB[next] ? cornerOfB[i] : cornerOfB[next];
    QORPolyOverlayBar *const barA = GetOrCreateTriangleBar(a, i), *const barB =
                                                                      GetOrCreateTriangleBar(b, sideOfB);
    // The merge can succeed by removing collapsed bars, so success alone does not mean that barA
    // can still carry a segment.
    if (FAILED(MergePermanentCluster(overlay, barA, barB)) || !barA->IsLive()) return E_FAIL;
    // Neighbouring triangles can share the bar itself. There are no two bars to join then, and the
    // segment lies on that bar on both sides.
    QORPolyOverlaySegment* const segment =
        barA == barB ? TieSharedSide(overlay, barA, ties[i], ties[next]) : FindPermanentSegment(barA, barB);
    if (!segment) return E_FAIL;
    prototype.InsertSegment(segment);
  }
  // Checked before anything is added, so an unfit prototype leaves no patch behind.
  if (!IsPatchCandidate(&prototype)) return E_FAIL;

  prototype.SetPermanent();
  QORPolyOverlayPatch* patch = nullptr;
  const HRESULT result = overlay.AddPatch(prototype, patch);
  if (patch) patch->SetPermanent();  // it may have been there before
  return result;
}

// For patches allowImplicit makes no difference, as their segments are tested without implicit
// elements in any case.
bool IsPermanentCandidate(const QORPolyOverlayContact* contact, bool allowImplicit) {
  if (!contact) return false;
  if (contact->IsPoint()) return IsPointCandidate(contact->AsPoint(), allowImplicit);
  if (contact->IsSegment()) return IsSegmentCandidate(contact->AsSegment(), allowImplicit);
  return IsPatchCandidate(contact->AsPatch());
}

// Bars of the cluster that are not degenerate keep their contacts, apart from those that they
// share with a degenerate one.
HRESULT RemoveContactsOnDegenerateBarCluster(QORPolyOverlayBar* bar) {
  return RemoveContactsOnDegenerateMembers(bar);
}

HRESULT RemoveContactsOnDegenerateTriangleCluster(QORPolyOverlayTriangle* triangle) {
  return RemoveContactsOnDegenerateMembers(triangle);
}

}  // namespace PolyOverlay
