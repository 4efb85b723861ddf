/*
 * Groups the segments of an overlay into chains and reports them to a visitor point by point.
 * `WalkAll` and `WalkList` pick a start and a direction, `WalkChain` goes back to the chain's
 * beginning and then forward, and `Continue` decides at a point whether the chain goes on. The
 * `visited` marks shared by one walk keep a segment from being reported twice.
 */
#include "PolyOverlaySegmentChains.h"

#include "PolyOverlayMarks.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

QORPolyOverlaySegment* FindSegmentBetweenPoints(const QORPolyOverlayPoint* a, const QORPolyOverlayPoint* b) {
  for (QORPolyOverlaySegment* segment : SegmentsAround(b))
    if (segment->begin == a || segment->end == a) return segment;
  return nullptr;
}

// Gives null at a fork, where two accepted segments besides `segment` meet, and also when
// `segment` itself is not accepted or does not lie at the point.
QORPolyOverlaySegment* GetNextSegmentOfChain(const QORPolyOverlayPoint* point,
                                             const QORPolyOverlaySegment* segment, SegmentPredicate accept) {
  QORPolyOverlaySegment* next = nullptr;
  bool met = false;
  for (QORPolyOverlaySegment* other : SegmentsAround(point)) {
    if (!accept(other)) continue;
    if (other == segment) {
      met = true;
    } else {
      if (next) return nullptr;
      next = other;
    }
  }
  return met ? next : nullptr;
}

HRESULT SegmentChainWalker::WalkAll(const QORPolyBodyOverlay& overlay) {
  Marks visited;
  for (QORPolyOverlaySegment* segment : overlay.Segments()) {
    if (visited.Has(segment)) continue;
    if (const int direction = _visitor.GetDirection(segment)) WalkChain(segment, direction, visited);
  }
  return visited.IsEmpty() ? S_FALSE : S_OK;
}

// Unlike `WalkAll`, a direction of 0 still walks the chain here: it is marked as visited without a
// report.
HRESULT SegmentChainWalker::WalkList(std::span<QORPolyOverlaySegment* const> segments) {
  Marks visited;
  for (QORPolyOverlaySegment* segment : segments)
    if (!visited.Has(segment)) WalkChain(segment, _visitor.GetDirection(segment), visited);
  return visited.IsEmpty() ? S_FALSE : S_OK;
}

// Both passes of `WalkChain` come through here, so the visitor's `Accept` can be asked about the
// same chain once backward and once forward.
QORPolyOverlaySegment* SegmentChainWalker::Continue(QORPolyOverlayPoint* point,
                                                    QORPolyOverlaySegment* segment, const Marks& visited) {
  if (point->IsSingleSided()) return nullptr;
  QORPolyOverlaySegment* const next = _visitor.GetNext(point, segment);
  return next && !visited.Has(next) && _visitor.Accept(point, next) ? next : nullptr;
}

void SegmentChainWalker::WalkChain(QORPolyOverlaySegment* start, int direction, Marks& visited) {
  QORPolyOverlayPoint* point = direction < 0 ? start->end : start->begin;
  QORPolyOverlaySegment* segment = start;

  // Back to where the chain begins. A closed one leads to the start again.
  Marks passed;
  // The backward pass marks `passed`, not `visited`, or the forward pass would find its segments
  // taken. On a closed chain A-B-C started at A it stops at A again.
  while (passed.Set(segment)) {
    QORPolyOverlaySegment* const previous = Continue(point, segment, visited);
    if (!previous) break;
    point = previous->GetOtherPoint(point);
    segment = previous;
  }

  const bool report = direction != 0;
  while (segment) {
    if (report) _visitor.Emit(point, segment);
    visited.Set(segment);
    point = segment->GetOtherPoint(point);
    segment = Continue(point, segment, visited);
  }
  if (!report) return;
  // A chain of n segments gives n + 1 points, so the last point goes out with a null segment.
  _visitor.Emit(point, nullptr);
  _visitor.EndChain();
}

}  // namespace PolyOverlay
