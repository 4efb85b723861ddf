#pragma once

#include <span>

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "QORResult.h"

// Chains of contact segments: a chain goes on through a point where exactly two segments meet.

namespace PolyOverlay {

using SegmentPredicate = Poly::FunctionRef<bool(const QORPolyOverlaySegment*)>;
inline constexpr auto AnySegment = [](const QORPolyOverlaySegment*) { return true; };

/// Returns the first segment around `b` that also ends at `a`, or null.
QORPolyOverlaySegment* FindSegmentBetweenPoints(const QORPolyOverlayPoint* a, const QORPolyOverlayPoint* b);
/// If `accept` lets exactly two segments around the point pass, and `segment` is one of them, returns the
/// other one; else null.
QORPolyOverlaySegment* GetNextSegmentOfChain(const QORPolyOverlayPoint* point,
                                             const QORPolyOverlaySegment* segment,
                                             SegmentPredicate accept = AnySegment);

/// Steers a SegmentChainWalker and receives its chains.
class SegmentChainVisitor {
 public:
  virtual ~SegmentChainVisitor() = default;

  /// Positive: the chain that is found from this segment is first followed back from its begin point;
  /// negative: from its end point; 0: the segment starts no chain.
  virtual int GetDirection(QORPolyOverlaySegment*) { return 1; }
  /// Whether the chain may go on from the point along the segment.
  virtual bool Accept(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) = 0;
  /// The segment that follows `segment` at the point, or null.
  virtual QORPolyOverlaySegment* GetNext(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) {
    return GetNextSegmentOfChain(point, segment);
  }
  /// The points of a chain in their order, each with the segment that leaves it; the last one with null.
  virtual void Emit(QORPolyOverlayPoint*, QORPolyOverlaySegment*) {}
  virtual void EndChain() {}
};

/// Finds the longest chains of segments, each once. A single-sided point ends every chain through it.
class SegmentChainWalker {
 public:
  explicit SegmentChainWalker(SegmentChainVisitor& visitor) : _visitor(visitor) {}

  /// Both return S_FALSE when there was no chain to walk.
  HRESULT WalkAll(const QORPolyBodyOverlay& overlay);
  /// Walks the chains through these segments. That of a segment with the direction 0 is used up in silence.
  HRESULT WalkList(std::span<QORPolyOverlaySegment* const> segments);

 private:
  void WalkChain(QORPolyOverlaySegment* start, int direction, Marks& visited);
  QORPolyOverlaySegment* Continue(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment,
                                  const Marks& visited);

  SegmentChainVisitor& _visitor;
};

}  // namespace PolyOverlay
