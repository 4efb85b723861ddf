/*
 * Chooses the overlay elements that support the two sides of a segment or patch. A segment gets
 * its supports from the points at its ends: on each side an element common to both, limited to the
 * given elements if there are any. A patch side is lowered to the element that carries its border,
 * for which the border segments must already have supports.
 */
#include "PolyOverlayContactSupports.h"

#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

/// Returns the side of the point that lies within a while the other lies within b; null when there is none.
const QORPolyCopoint* FindSideWithin(const QORPolyOverlayPoint* point, const QORPolyOverlayElement* a,
                                     const QORPolyOverlayElement* b) {
  // Either side of the point may be the one on a, so both are tried; the returned side fixes which
  // is which.
  for (const QORPolyCopoint& side : point->side)
    if (IsSameOrSubElement(side.support, a) && IsSameOrSubElement(side.GetMate()->support, b)) return &side;
  return nullptr;
}

QORPolyOverlayElement* GetSupportOfBoth(const QORPolyCopoint* p, const QORPolyCopoint* q,
                                        const QORPolyOverlayElement* within) {
  return GetFirstCommonSupport(p->support, q->support, within ? within->cell : nullptr);
}

HRESULT SetSupportsWithinBoth(QORPolyOverlaySegment& segment, QORPolyOverlayElement* const within[2]) {
  const QORPolyCopoint* atBegin = FindSideWithin(segment.begin, within[0], within[1]);
  const QORPolyCopoint* atEnd = FindSideWithin(segment.end, within[0], within[1]);
  if (!atBegin || !atEnd) return E_FAIL;
  for (int i = 0; i < 2; ++i) {
    if (!IsSameOrSubElement(segment.side[i].support, within[i])) {
      QORPolyOverlayElement* const support = GetSupportOfBoth(atBegin, atEnd, within[i]);
      if (!IsSameOrSubElement(support, within[i])) return E_FAIL;
      segment.side[i].SetSupport(support);
    }
    // The sides found lie within a; stepping to their mates gives the ones within b for the second
    // pass.
    atBegin = atBegin->GetMate();
    atEnd = atEnd->GetMate();
  }
  return S_OK;
}

/// Returns the lowest element that carries the whole border of a patch on one of its sides.
QORPolyOverlayElement* GetSupportOfBorder(const QORPolyCopatch& side, HRESULT& result) {
  QORPolyOverlayElement* const host = GetExplicitElement(side.support);
  QORPolyOverlayElement* const otherHost = GetExplicitElement(side.GetMate()->support);
  QORPolyOverlayElement* highest = nullptr;
  for (QORPolyOverlaySegment* const segment : side.GetPatch()->border) {
    const QORPolyCosegment* const along = FindSideOnElement(side.support, host, otherHost, segment);
    if (!along || !along->support) {
      result = E_FAIL;
      continue;
    }
    // Two different bars mean that no single bar carries the whole border, so the side keeps its
    // support. Segments on a tip and on one bar give that bar, as dimension 1 beats 0.
    if (highest && highest->IsBar() && along->support->IsBar() && along->support != highest)
      return side.support;
    if (!highest || along->support->GetDimension() > highest->GetDimension()) highest = along->support;
  }
  return highest;
}

}  // namespace

HRESULT SetSegmentSupports(QORPolyOverlaySegment& segment, QORPolyOverlayElement* a,
                           QORPolyOverlayElement* b) {
  if (segment.begin == segment.end) return S_FALSE;
  if (segment.side[0].support && segment.side[1].support) return S_OK;
  QORPolyOverlayElement* const within[2] = {a, b};
  if (a && b) return SetSupportsWithinBoth(segment, within);

  for (int i = 0; i < 2; ++i) {
    QORPolyCosegment& side = segment.side[i];
    // Without both elements the sides of the points are paired by index, but the end point may be
    // turned round: side 0 tries end side 0, then end side 1 if the first support is not within
    // the element.
    for (const int atEnd : {i, 1 - i})
      if (!IsSameOrSubElement(side.support, within[i]))
        side.SetSupport(GetSupportOfBoth(&segment.begin->side[i], &segment.end->side[atEnd], within[i]));
  }
  return S_OK;
}

HRESULT ReduceSupportsOfPatch(QORPolyOverlayPatch* patch) {
  HRESULT result = S_OK;
  for (QORPolyCopatch& side : patch->side) {
    QORPolyOverlayElement* const support = GetSupportOfBorder(side, result);
    if (!support || support == side.support) continue;
    // A stored patch has to move through the overlay, which can hand back another patch; then this
    // one must not be touched again.
    if (!patch->IsStored())
      side.SetSupport(support);
    else if (support->GetOverlay()->MoveSide(&side, support) != patch)
      break;  // an equal patch was there and has taken over
  }
  return result;
}

}  // namespace PolyOverlay
