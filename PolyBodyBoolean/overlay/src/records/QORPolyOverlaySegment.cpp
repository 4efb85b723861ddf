/*
 * Ties segments to their end points and to the patches around them. A segment is held in the rings
 * of its two points and heads a chain of patches whose later links lie in the patches' borders.
 * Assignment copies ends and supports but leaves the copy out of rings and chains, which
 * LinkToPoints and LinkPatch then fill.
 */
#include <utility>

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayRecords.h"

namespace {

/// Returns the side of `point`, an end of the segment, that belongs to the segment's side `side`.
QORPolyCopoint* MatchingCopoint(const QORPolyCosegment* side, QORPolyOverlayPoint* point) {
  if (!side->support || !point) return nullptr;
  // The same support settles it; only a point on other supports needs the comparison below.
  for (QORPolyCopoint& candidate : point->side)
    if (candidate.support == side->support) return &candidate;
  return &point->side[PolyOverlay::GetSideIndexOfElement(point, side->support, side->GetMate()->support)];
}

}  // namespace

QORPolyCopoint* QORPolyCosegment::GetBeginCopoint() const {
  return MatchingCopoint(this, GetSegment()->begin);
}

QORPolyCopoint* QORPolyCosegment::GetEndCopoint() const { return MatchingCopoint(this, GetSegment()->end); }

QORPolyOverlaySegment& QORPolyOverlaySegment::operator=(const QORPolyOverlaySegment& other) {
  flags = other.flags;
  for (int i = 0; i < 2; ++i) {
    side[i].support = other.side[i].support;
    side[i].next = side[i].previous = nullptr;
    next[i] = nullptr;
  }
  begin = other.begin;
  end = other.end;
  firstPatch = nullptr;
  multiplicity = other.multiplicity;
  return *this;
}

void QORPolyOverlaySegment::SetMultiplicity(int value) {
  multiplicity = value;
  flags &= ~MultiplicityMask;
  // Zero sets both flags: 2 gives positive, -1 negative, and 0 both.
  if (value >= 0) flags |= PositiveMultiplicity;
  if (value <= 0) flags |= NegativeMultiplicity;
}

void QORPolyOverlaySegment::LinkToPoints() {
  begin->AttachSegment(this);
  end->AttachSegment(this);
}

void QORPolyOverlaySegment::UnlinkFromPoints() {
  begin->DetachSegment(this);
  end->DetachSegment(this);
}

// Appends the patch unless it is there already. The patches in the chain must have this segment in
// their borders, or Find gives no link to follow.
void QORPolyOverlaySegment::LinkPatch(QORPolyOverlayPatch* patch) {
  QORPolyOverlayPatch** link = &firstPatch;
  while (*link && *link != patch) link = (*link)->border.Find(this);
  *link = patch;
}

void QORPolyOverlaySegment::UnlinkPatch(QORPolyOverlayPatch* patch) {
  QORPolyOverlayPatch** link = &firstPatch;
  while (*link && *link != patch) link = (*link)->border.Find(this);
  if (*link) *link = std::exchange(*patch->border.Find(this), nullptr);
}

PolyOverlay::SegmentsAround::SegmentsAround(const QORPolyOverlayPoint* point)
    : _point(point), _segment(point->ring) {}
