/*
 * Answers questions about contacts in the overlay: which contact links two elements, which of its
 * sides lies on a given element, and which way a segment runs along its bars. Each side of a
 * contact has a support, the element it lies on, and the answers are read from these supports.
 * Where supports do not match directly, their explicit counterparts or containment between
 * elements decide. Groups of tips can also be gathered over chains of contacts and reduced to one
 * position.
 */
#include "PolyOverlayContactQueries.h"

#include "PolyComparePoints.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayRecords.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

/// Returns the contact whose one side is in the list from `onA` and whose other side is in that from `onB`.
/// Both lists are walked in step, so that the shorter one decides the cost.
QORPolyOverlayContact* FindContact(const QORPolyOverlayCoelement* onA, const QORPolyOverlayCoelement* onB) {
  if (!onA || !onB) return nullptr;
  // The supports are read from the list heads, so each list must hold the sides of one element. A
  // contact between the two elements has a side in both lists, so once either list ends nothing is
  // left to find.
  const QORPolyOverlayElement *const a = onA->support, *const b = onB->support;
  for (; onA && onB; onA = onA->next, onB = onB->next) {
    if (onA->GetMate()->support == b) return onA->owner;
    if (onB->GetMate()->support == a) return onB->owner;
  }
  return nullptr;
}

/// The explicit counterpart of a side's support; null without a support.
QORPolyOverlayElement* GetExplicitSupport(const QORPolyOverlayCoelement& side) {
  return side.support ? GetExplicitElement(side.support) : nullptr;
}

bool IsWithin(const QORPolyOverlayElement* part, const QORPolyOverlayElement* whole) {
  return whole && IsSameOrSubElement(part, whole);
}

}  // namespace

QORPolyOverlayPoint* FindLinkingPoint(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) {
  return a && b ? static_cast<QORPolyOverlayPoint*>(FindContact(a->points, b->points)) : nullptr;
}

QORPolyOverlaySegment* FindLinkingContact(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b) {
  return a && b ? static_cast<QORPolyOverlaySegment*>(FindContact(a->segments, b->segments)) : nullptr;
}

QORPolyOverlayPatch* FindLinkingPatch(const QORPolyOverlayTriangle* a, const QORPolyOverlayTriangle* b) {
  return a && b ? static_cast<QORPolyOverlayPatch*>(FindContact(a->patches, b->patches)) : nullptr;
}

bool AreNeighbourPoints(const QORPolyOverlayPoint* p, const QORPolyOverlayPoint* q) {
  for (const QORPolyOverlaySegment* const segment : SegmentsAround(p))
    if (segment->GetOtherPoint(p) == q) return true;
  return false;
}

QORPolyOverlayTip* GetTipOfSide(const QORPolyOverlayCoelement* side) {
  return side && side->support ? side->support->AsTip() : nullptr;
}

QORPolyOverlayBar* GetBarOfSide(const QORPolyOverlayCoelement* side) {
  return side && side->support ? side->support->AsBar() : nullptr;
}

QORPolyOverlayTriangle* GetTriangleOfSide(const QORPolyOverlayCoelement* side) {
  return side && side->support ? side->support->AsTriangle() : nullptr;
}

std::array<QORPolyOverlayTip*, 2> GetTipsOfPoint(const QORPolyOverlayPoint* point) {
  return {GetTipOfSide(&point->side[0]), GetTipOfSide(&point->side[1])};
}

bool IsTipToTipCosegment(const QORPolyCosegment* side) {
  return side && side->support && GetTipOfSide(side->GetBeginCopoint()) &&
         GetTipOfSide(side->GetEndCopoint());
}

bool ArePointTipsJoined(const QORPolyOverlayPoint* p, const QORPolyOverlayPoint* q) {
  return AreTipsJoinedInCommonFace(GetTipOfSide(&p->side[0]), GetTipOfSide(&q->side[0]));
}

int GetSegmentOrientationOnBars(const QORPolyOverlaySegment* segment) {
  if (!segment || !segment->IsBetweenTips()) return 0;
  // The product is 1 when the segment runs the same way relative to both bars, -1 when the ways
  // differ, as in 1 * -1, and 0 when either side has no orientation.
  return GetCosegmentOrientationOnBar(&segment->side[0]) * GetCosegmentOrientationOnBar(&segment->side[1]);
}

int GetCosegmentOrientationOnBar(const QORPolyCosegment* side) {
  const QORPolyOverlayBar* const bar = GetBarOfSide(side);
  if (!bar) return 0;
  const QORPolyOverlayTip* const begin = GetTipOfSide(side->GetBeginCopoint());
  const QORPolyOverlayTip* const end = GetTipOfSide(side->GetEndCopoint());
  if (!begin || !end) return 0;
  // Tips are compared by identity, so the result is also 0 when the side ends at tips other than
  // the bar's own two.
  const QORPolyOverlayTip *const first = bar->FindTip(0), *const second = bar->FindTip(1);
  if (begin == first && end == second) return 1;
  return begin == second && end == first ? -1 : 0;
}

int GetBarOrientationInTriangle(QORPolyOverlayFace* face, int triangle, const QORPolyOverlayBar* bar) {
  if (!bar) return 0;
  const OrientedTriangle oriented(bar->cell, bar->vertex[0], bar->vertex[1], face, triangle);
  return oriented.vertex[0] == 0 ? 0 : oriented.GetOrientation();
}

QORPolyOverlaySegment* GetSingleNonTipSegmentOfPatch(const QORPolyOverlayPatch* patch) {
  QORPolyOverlaySegment* found = nullptr;
  for (QORPolyOverlaySegment* const segment : patch->border) {
    if (GetTipOfSide(&segment->side[0]) || GetTipOfSide(&segment->side[1])) continue;
    // A second candidate makes the choice ambiguous, so null stands for none as well as for
    // several.
    if (found) return nullptr;
    found = segment;
  }
  return found;
}

QORPolyCosegment* GetContactSideOfElement(QORPolyOverlayElement* element, QORPolyOverlaySegment* segment) {
  if (!element || !segment) return nullptr;
  const QORPolyOverlayElement* const hosts[2] = {GetExplicitSupport(segment->side[0]),
                                                 GetExplicitSupport(segment->side[1])};
  const bool isSingleSided = segment->IsSingleSided();
  // Different hosts tell the two sides apart by containment. When both sides have the same host,
  // that test would fit both equally, so a direct contact between the element and the side's
  // support decides instead.
  const bool byHosts = isSingleSided || hosts[0] != hosts[1];
  // Side 0 is tried first and wins if both sides match; a single-sided segment has no second side
  // to try.
  for (int i = 0; i < (isSingleSided ? 1 : 2); ++i) {
    const bool matches = byHosts ? IsWithin(GetExplicitElement(element), hosts[i])
                                 : FindLinkingContact(element, segment->side[i].support) != nullptr;
    if (matches) return &segment->side[i];
  }
  return nullptr;
}

QORPolyCosegment* FindSideOnElement(QORPolyOverlayElement* element, QORPolyOverlayElement* explicitElement,
                                    QORPolyOverlayElement* explicitOther, QORPolyOverlaySegment* segment) {
  QORPolyCosegment* const sides = segment->side;
  const QORPolyOverlayElement* const hosts[2] = {GetExplicitSupport(sides[0]), GetExplicitSupport(sides[1])};
  // Here the host must lie within the element, the reverse of the test in GetContactSideOfElement.
  if (segment->IsSingleSided()) return IsWithin(hosts[0], explicitElement) ? &sides[0] : nullptr;
  if (!hosts[0] || !hosts[1]) return nullptr;
  // With one common host the classes below would be equal for both sides, so the side must lie on
  // the element itself or on something in direct contact with it.
  if (hosts[0] == hosts[1]) {
    for (int i = 0; i < 2; ++i)
      if (sides[i].support == element || FindLinkingContact(element, sides[i].support)) return &sides[i];
    return nullptr;
  }

  // Each side is classed by the elements in which it lies; the table names the side for each pair of classes.
  enum Place { Nowhere, InOther, InElement, InBoth };
  constexpr int None = -1;
  // Rows stand for side 0 and columns for side 1, and the enum values are bits, so both tests
  // combine into an index from 0 to 3. For example, side 0 in the element (2) and side 1 in the
  // other (1) give entry [2][1], which is side 0. If side 0 is in both (3) and side 1 in the
  // element (2), entry [3][2] gives side 1. Changing the enum values means reordering the table.
  constexpr int sideByPlaces[4][4] = {
      {None, None, None, None}, {None, 1, 1, 1}, {None, 0, 1, 0}, {None, 0, 1, None}};
  const auto getPlace = [&](const QORPolyOverlayElement* host) {
    return (IsWithin(host, explicitElement) ? InElement : Nowhere) |
           (IsWithin(host, explicitOther) ? InOther : Nowhere);
  };
  const int chosen = sideByPlaces[getPlace(hosts[0])][getPlace(hosts[1])];
  return chosen == None ? nullptr : &sides[chosen];
}

int GetSideIndexOfElement(const std::array<QORPolyOverlayElement*, 2>& supports, QORPolyOverlayElement* a,
                          QORPolyOverlayElement* b) {
  // Exact matches come before containment, since a support can be equal to one element and a part
  // of the other.
  if (supports[0] == a) return 0;
  if (supports[1] == a) return 1;
  if (!supports[0] || !a || a->IsTip()) return 0;
  // The tip `b` is an end of the bar `a`, so it is contained in both and containment could not
  // separate them. The side that is not `b` goes to the bar.
  if (a->IsBar() && supports[0]->IsTip() && b && b->IsTip() && IsSubElementOf(b, a))
    return b == supports[0] ? 1 : 0;

  const bool firstInA = IsSameOrSubElement(supports[0], a);
  // For a bar the first support's failure is enough to choose the second side, without asking
  // about `b`.
  if (!firstInA && a->IsBar()) return 1;
  const bool firstInB = IsSameOrSubElement(supports[0], b);
  // If the first support fits just one of the two, that settles it; if it fits neither, the answer
  // falls back to 0.
  if (!firstInA || !firstInB) return firstInB ? 1 : 0;
  // The first support fits both elements, so the second one decides.
  return IsSameOrSubElement(supports[1], a) && !IsSameOrSubElement(supports[1], b) ? 1 : 0;
}

int GetSideIndexOfElement(const QORPolyOverlayPoint* point, QORPolyOverlayElement* a,
                          QORPolyOverlayElement* b) {
  return GetSideIndexOfElement({point->side[0].support, point->side[1].support}, a, b);
}

HRESULT MarkFaceTrianglesOfElement(const QORPolyOverlayCoelement* side, KeySet<Triangle>& keys, int mode) {
  bool hasHit = false;
  IterateOnElementTriangles(side ? side->support : nullptr, [&](const Triangle& key, int) {
    // The operator `|=` evaluates its right side even after a hit, so each triangle is still
    // inserted or removed; a short-circuiting `||` would skip the rest. Modes other than FindKeys
    // and InsertKeys remove keys. S_FALSE means that no key was found or changed.
    if (mode == FindKeys)
      hasHit |= keys.Contains(key);
    else
      hasHit |= (mode == InsertKeys ? keys.Insert(key) : keys.Remove(key)) == S_OK;
    return S_OK;
  });
  return hasHit ? S_OK : S_FALSE;
}

HRESULT ExpandTipClusterByContacts(KeySet<QORPolyOverlayTip*>& tips, const QORPolyOverlayOperand* operand) {
  // The set grows while it is walked, so the loop uses an index and reads the size anew each time.
  // With contacts 1-2 and 2-3 and a start of {1}, step 0 adds 2 and step 1 adds 3. Given an
  // operand, a chain is not followed through tips of another operand.
  for (unsigned i = 0; i < tips.Size(); ++i)
    for (const QORPolyCopoint* const side : tips[i]->Points()) {
      QORPolyOverlayTip* const mate = GetTipOfSide(side->GetMate());
      if (mate && (!operand || mate->GetOperand() == operand)) tips.Insert(mate);
    }
  return S_OK;
}

QORMathPoint GetReferenceTipPosition(std::span<QORPolyOverlayTip* const> tips) {
  const auto precedes = [](const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
    // The operand index ranks before the position, so a tip of the lowest operand wins wherever it
    // lies. An empty span gives a default point.
    const int operandA = a->cell->operand->index, operandB = b->cell->operand->index;
    return operandA != operandB ? operandA < operandB : Poly::CompareLeftRight(a->position, b->position) < 0;
  };
  return tips.empty() ? QORMathPoint() : (*std::min_element(tips.begin(), tips.end(), precedes))->position;
}

QORMathPoint GetClusterReferencePosition(QORPolyOverlayTip* tip, const QORPolyOverlayOperand* operand) {
  KeySet<QORPolyOverlayTip*> tips;
  tips.Insert(tip);
  // The starting tip takes part even if it belongs to another operand, because only the mates are
  // filtered.
  ExpandTipClusterByContacts(tips, operand);
  return GetReferenceTipPosition(tips);
}

}  // namespace PolyOverlay
