// The operations of the overlay that fill the prototype of a contact and add it.

#include <cstdlib>

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayContactSupports.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTipConversion.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;

namespace {

// Keeps the ends in the order given; sorting them is left to the caller.
void FillSegment(QORPolyOverlaySegment& prototype, QORPolyOverlayElement* a, QORPolyOverlayElement* b,
                 QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end) {
  prototype.side[0].SetSupport(a);
  prototype.side[1].SetSupport(b);
  prototype.begin = begin;
  prototype.end = end;
}

QORPolyOverlayElement* GetHost(const QORPolyCopoint& side) {
  return side.support ? GetExplicitElement(side.support) : nullptr;
}

/// Returns the side of a point between tips that belongs to `a`.
const QORPolyCopoint* GetSideOn(const QORPolyOverlayPoint* point, QORPolyOverlayElement* a,
                                QORPolyOverlayElement* b) {
  return &point->side[GetSideIndexOfElement({GetHost(point->side[0]), GetHost(point->side[1])}, a, b)];
}

/// Returns the support for a side of a segment within `element` whose ends lie on tips, or null.
QORPolyOverlayElement* GetSupportBetweenTips(QORPolyBodyOverlay& overlay, const QORPolyCopoint* p,
                                             const QORPolyCopoint* q, QORPolyOverlayElement* element) {
  const QORPolyOverlayElement *const hostP = GetHost(*p), *const hostQ = GetHost(*q);
  // Where both ends are explicit tips on this side, the element given is the support. Otherwise
  // the support is found from the tips of the two sides.
  if (hostP && hostP->IsTip() && hostQ && hostQ->IsTip()) return element;
  QORPolyOverlayTip *const first = GetTipOfSide(p), *const second = GetTipOfSide(q);
  if (!first || !second) return nullptr;
  // Both ends on one tip mean that the segment has shrunk to that tip on this side.
  if (first == second) return first;
  QORPolyOverlayBar* bar = nullptr;
  // The result is not looked at: if no bar comes out, the null pointer returned tells the caller.
  AddSegmentBetweenTips(overlay, first, second, bar, element ? element->cell : nullptr, true);
  return bar;
}

}  // namespace

// Makes a point with the same tip on both sides. Its own position is set in every case, those of
// its sides only when the overlay change is active, and the flag FollowsSupports marks it.
HRESULT QORPolyBodyOverlay::GetOrAddPointOfElement(QORPolyOverlayTip* tip, QORPolyOverlayPoint*& point) {
  point = nullptr;
  if (!tip) return E_FAIL;
  QORPolyOverlayPoint prototype;
  for (QORPolyCopoint& side : prototype.side) {
    side.SetSupport(tip);
    if (GetOptions().IsOverlayChangeActive(OverlayLevel::IntegratedIterativeBoolean))
      side.SetPosition(tip->position);
  }
  prototype.SetPosition(tip->position);
  prototype.flags |= QORPolyOverlayPoint::FollowsSupports;
  return AddPoint(prototype, point);
}

// Each side takes the position of its own tip, which may differ from the other. The position of
// the point itself is not set here.
HRESULT QORPolyBodyOverlay::AddPointOnElements(QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                                               QORPolyOverlayPoint*& point) {
  point = nullptr;
  if (!a || !b) return E_FAIL;
  QORPolyOverlayPoint prototype;
  prototype.side[0].SetSupport(a);
  prototype.side[0].SetPosition(a->position);
  prototype.side[1].SetSupport(b);
  prototype.side[1].SetPosition(b->position);
  return AddPoint(prototype, point);
}

HRESULT QORPolyBodyOverlay::AddPointBetweenTips(const Tip& a, const Tip& b, QORPolyOverlayPoint*& point) {
  // The first tip is created in a statement of its own because C++ does not fix the order in which
  // arguments are evaluated. A tip that could not be created is null and makes the next call fail.
  QORPolyOverlayTip* const first = GetOrCreateTip(*this, a);
  return AddPointOnElements(first, GetOrCreateTip(*this, b), point);
}

HRESULT QORPolyBodyOverlay::AddPointWithTipSnapping(const QORPolyOverlayPoint& prototype, bool snap,
                                                    QORPolyOverlayPoint*& point) {
  return snap ? MakeTipTipPoint(*this, nullptr, prototype, point, true) : AddPoint(prototype, point);
}

// The segment lies on the bar with both sides and runs between the points of its end tips. A
// missing end tip fails in GetOrAddPointOfElement; a point already added for the other end stays
// in the overlay.
HRESULT QORPolyBodyOverlay::GetOrAddSegmentOfBar(QORPolyOverlayBar* bar, QORPolyOverlaySegment*& segment) {
  segment = nullptr;
  if (!bar) return E_FAIL;
  QORPolyOverlayPoint* ends[2];
  for (int i = 0; i < 2; ++i) {
    const HRESULT result = GetOrAddPointOfElement(bar->GetTip(i), ends[i]);
    if (FAILED(result)) return result;
  }
  return AddSegmentWithMultiplicity(bar, bar, ends[0], ends[1], 1, segment);
}

HRESULT QORPolyBodyOverlay::AddSegmentOnElements(QORPolyOverlayElement* a, QORPolyOverlayElement* b,
                                                 QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end,
                                                 QORPolyOverlaySegment*& segment) {
  QORPolyOverlaySegment prototype;
  FillSegment(prototype, a, b, begin, end);
  return AddSegment(prototype, segment);
}

HRESULT QORPolyBodyOverlay::AddSegmentWithMultiplicity(QORPolyOverlayElement* a, QORPolyOverlayElement* b,
                                                       QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end,
                                                       int multiplicity, QORPolyOverlaySegment*& segment) {
  QORPolyOverlaySegment prototype;
  FillSegment(prototype, a, b, begin, end);
  prototype.SetMultiplicity(multiplicity);
  return AddSegment(prototype, segment);
}

// Success does not imply a segment: the pointer stays null when the contact would have no extent,
// so callers must test it as well as the result. With onTips the supports are derived from the
// tips at the ends, otherwise SetSegmentSupports chooses them.
HRESULT QORPolyBodyOverlay::AddSegmentBetweenPoints(QORPolyOverlayPoint* p, QORPolyOverlayPoint* q,
                                                    QORPolyOverlayElement* a, QORPolyOverlayElement* b,
                                                    bool onTips, QORPolyOverlaySegment*& segment) {
  segment = nullptr;
  if (!p || !q) return E_FAIL;
  if (onTips) {
    const QORPolyCopoint *const atP = GetSideOn(p, a, b), *const atQ = GetSideOn(q, a, b);
    QORPolyOverlayElement* const onA = GetSupportBetweenTips(*this, atP, atQ, a);
    // The second support is taken from the mates of the sides chosen for `a`, so that both ends
    // stay on the same element even if the two points store their sides in opposite order.
    QORPolyOverlayElement* const onB =
        onA ? GetSupportBetweenTips(*this, atP->GetMate(), atQ->GetMate(), b) : nullptr;
    if (!onB) return E_FAIL;
    // Without a bar on either side there is nothing to add, and the call succeeds with a null
    // segment.
    return onA->IsBar() || onB->IsBar() ? AddSegmentOnElements(onA, onB, p, q, segment) : S_OK;
  }

  QORPolyOverlaySegment prototype;
  // The ends are ordered by id, so that both orders of the arguments give the same prototype.
  // Points 9 and 4 make a segment from 4 to 9.
  prototype.begin = p->id < q->id ? p : q;
  prototype.end = p->id < q->id ? q : p;
  const HRESULT result = SetSegmentSupports(prototype, a, b);
  // S_FALSE ends the call here, too, and is passed on with a null segment.
  if (result != S_OK) return result;
  const QORPolyOverlayElement *const onA = prototype.side[0].support, *const onB = prototype.side[1].support;
  // A side without support, or a tip on both sides, gives no segment but is not a failure.
  if (!onA || !onB || (onA->IsTip() && onB->IsTip())) return S_OK;
  return AddSegment(prototype, segment);
}

HRESULT QORPolyBodyOverlay::AddPatchBetweenFaces(QORPolyOverlayFace* faceA, int triangleA,
                                                 QORPolyOverlayFace* faceB, int triangleB, int sign,
                                                 std::span<QORPolyOverlaySegment* const> border,
                                                 QORPolyOverlayPatch*& patch) {
  patch = nullptr;
  if (!faceA || !faceB) return E_FAIL;
  QORPolyOverlayPatch prototype;
  // The operand of the first face decides the sides: with index 0 its triangle goes to side 0,
  // with index 1 to side 1. The second face takes the side left over; its own operand is not
  // consulted, so the caller must pass faces of different operands.
  const int sideOfA = faceA->operand->index > 0 ? 1 : 0;
  prototype.side[sideOfA].SetSupport(faceA->GetOrAddTriangle(triangleA));
  prototype.side[1 - sideOfA].SetSupport(faceB->GetOrAddTriangle(triangleB));
  if (sign < 0) prototype.flags |= QORPolyOverlayPatch::Opposite;
  // Null entries in the border are allowed and skipped.
  for (QORPolyOverlaySegment* const segment : border)
    if (segment) prototype.InsertSegment(segment);
  return AddPatch(prototype, patch);
}

// Derives the sign of the patch from the directions of the triangles, which must agree in absolute
// value. Directions 2 and 2 give sign 1, 2 and -2 give -1, and 2 and 3 fail. The triangle records
// are made before this test, so they exist even if it fails. Success codes such as S_FALSE come
// back as S_OK.
HRESULT QORPolyBodyOverlay::AddPatchBetweenTriangles(QORPolyOverlayFace* faceA, int triangleA,
                                                     QORPolyOverlayFace* faceB, int triangleB,
                                                     std::span<QORPolyOverlaySegment* const> border,
                                                     QORPolyOverlayPatch*& patch) {
  patch = nullptr;
  QORPolyOverlayTriangle* const a = faceA ? faceA->GetOrAddTriangle(triangleA) : nullptr;
  QORPolyOverlayTriangle* const b = faceB ? faceB->GetOrAddTriangle(triangleB) : nullptr;
  if (!a || !b || std::abs(a->GetDirection()) != std::abs(b->GetDirection())) return E_FAIL;
  const int sign = a->GetDirection() == b->GetDirection() ? 1 : -1;
  return FAILED(AddPatchBetweenFaces(faceA, triangleA, faceB, triangleB, sign, border, patch)) ? E_FAIL
                                                                                               : S_OK;
}
