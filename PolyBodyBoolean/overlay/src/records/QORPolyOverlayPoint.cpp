/*
 * Joins points to the segments that end at them and computes positions from the two supports. The
 * segments at a point form a null-ended list that starts at `ring` and goes on through one of the
 * two `next` links of each segment, chosen by which end the point is. UpdatePosition picks the
 * calculation by the FollowsSupports flag: one common position for both sides, or one on each
 * support.
 */
#include <utility>

#include "PolyOverlayCoordinates.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyConstruction.h"
#include "QORPolyExactArithmetic.h"

namespace {

/// Returns the link of the point's ring that holds `segment`, or the null link at its end.
QORPolyOverlaySegment** FindLink(QORPolyOverlayPoint* point, const QORPolyOverlaySegment* segment) {
  // For a segment from P to Q, the list of P goes through next[0] and that of Q through next[1].
  // Changing `begin` or `end` of a linked segment would therefore send the walk into the wrong
  // list.
  QORPolyOverlaySegment** link = &point->ring;
  while (*link && *link != segment) link = &(*link)->next[point != (*link)->begin];
  return link;
}

void SnapToGrid(const QORPolyOverlayElement* element, QORMathPoint& position) {
  const QORPolyBodyOverlay* const overlay = element->GetOverlay();
  if (overlay && overlay->GetArithmetic()) overlay->GetArithmetic()->Normalize(position);
}

/// The construction gives the same bits for any order of the points, so none is chosen here.
HRESULT Intersect(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b, QORMathPoint& position) {
  // With the lower dimension first, a tip is caught at once and a bar with a triangle needs
  // handling in one order only. Two triangles leave a triangle in `a` and fail below.
  if (a->GetDimension() > b->GetDimension()) std::swap(a, b);
  if (const QORPolyOverlayTip* const tip = a->AsTip()) {
    position = tip->position;
    return S_OK;
  }
  if (!a->IsBar()) return E_FAIL;
  const QORMathPoint* const ends = a->AsBar()->end;
  if (const QORPolyOverlayBar* const bar = b->AsBar())
    return QORPolyConstruction::ConstructIntersection(ends[0], ends[1], bar->end[0], bar->end[1], position);
  const QORMathPoint* const corners = b->AsTriangle()->corner;
  return QORPolyConstruction::ConstructIntersection(ends[0], ends[1], corners[0], corners[1], corners[2],
                                                    position);
}

}  // namespace

QORPolyOverlayPoint& QORPolyOverlayPoint::operator=(const QORPolyOverlayPoint& other) {
  flags = other.flags;
  for (int i = 0; i < 2; ++i) {
    side[i].CopyFrom(other.side[i]);
    side[i].next = side[i].previous = nullptr;
  }
  position = other.position;
  ring = nullptr;
  return *this;
}

// A segment already in the list is found and written over itself. A new one goes to the end, and
// its own link for this point must be null by then.
HRESULT QORPolyOverlayPoint::AttachSegment(QORPolyOverlaySegment* segment) {
  if (segment->begin != this && segment->end != this) return S_FALSE;
  *FindLink(this, segment) = segment;
  return S_OK;
}

HRESULT QORPolyOverlayPoint::DetachSegment(QORPolyOverlaySegment* segment) {
  if (segment->begin != this && segment->end != this) return S_FALSE;
  QORPolyOverlaySegment** const link = FindLink(this, segment);
  // The follower moves into the link that held the segment, and the segment's own link is cleared
  // so that it can be attached again.
  if (*link) *link = std::exchange(segment->next[this != segment->begin], nullptr);
  return S_OK;
}

int QORPolyOverlayPoint::GetValence() const {
  int valence = 0;
  for (const QORPolyOverlaySegment* segment = ring; segment; segment = segment->GetNextAround(this))
    ++valence;
  return valence;
}

HRESULT QORPolyOverlayPoint::ComputeImplicitPosition(QORMathPoint& result) const {
  if (!side[0].support || !side[1].support || !(flags & FollowsSupports)) return E_FAIL;
  if (const HRESULT code = Intersect(side[0].support, side[1].support, result); FAILED(code)) return code;
  SnapToGrid(side[0].support, result);
  return S_OK;
}

HRESULT QORPolyOverlayPoint::ComputeSupportPositions(QORMathPoint& onFirst, QORMathPoint& onSecond) const {
  if (!side[0].support || !side[1].support || (flags & FollowsSupports)) return E_FAIL;
  double squareDistance = 0;
  if (PolyOverlay::GetElementsSquareDistance(side[0].support, side[1].support, onFirst, onSecond,
                                             squareDistance) != S_OK)
    return E_FAIL;
  SnapToGrid(side[0].support, onFirst);
  SnapToGrid(side[0].support, onSecond);
  return S_OK;
}

HRESULT QORPolyOverlayPoint::UpdatePosition() {
  if (flags & Pinch) return S_FALSE;
  const unsigned follows = flags & FollowsSupports;
  QORMathPoint onFirst, onSecond;
  const HRESULT code =
      follows ? ComputeImplicitPosition(onFirst) : ComputeSupportPositions(onFirst, onSecond);
  // Up to here the point is untouched, so a failure leaves its old position and flags.
  if (FAILED(code)) return code;
  side[0].ProjectOnSupport(onFirst);
  side[1].ProjectOnSupport(follows ? onFirst : onSecond);
  flags |= follows;  // the projections have cleared it
  SetPosition(onFirst);
  return S_OK;
}
