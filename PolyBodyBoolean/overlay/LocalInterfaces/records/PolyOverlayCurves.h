#pragma once

#include <functional>
#include <span>
#include <vector>

#include "PolyOverlaySegmentChains.h"
#include "QORPolyIndexLinkedList.h"

// From chains of segments to curves, and back.
namespace PolyOverlay {

/// Receives the curves along the chains of those segments that a predicate accepts.
class SegmentFilter : public SegmentChainVisitor {
 public:
  explicit SegmentFilter(std::function<bool(const QORPolyOverlaySegment*)> predicate)
      : _predicate(std::move(predicate)) {}

  /// The multiplicity of an accepted segment, or 1 where that is 0.
  int GetDirection(QORPolyOverlaySegment* segment) override;
  bool Accept(QORPolyOverlayPoint*, QORPolyOverlaySegment* segment) override { return _predicate(segment); }
  QORPolyOverlaySegment* GetNext(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    return GetNextSegmentOfChain(point, segment, _predicate);
  }
  /// The curve may be moved from. It runs on the operand of its first point's side 0.
  virtual void AddCurve(QORPolyIndexLinkedList&) {}

 private:
  std::function<bool(const QORPolyOverlaySegment*)> _predicate;
};

/// Both return S_FALSE unless the walk fails.
HRESULT BuildCurvesFromSegments(std::span<QORPolyOverlaySegment* const> segments,
                                SegmentFilter& sink);  // spare
HRESULT BuildCurvesFromOverlay(const QORPolyBodyOverlay& overlay, SegmentFilter& sink);

/// Appends the curves along the segments that the predicate accepts, and returns the code of the walk.
HRESULT BuildContactCurves(const QORPolyBodyOverlay& overlay,
                           std::function<bool(const QORPolyOverlaySegment*)> predicate,
                           std::vector<QORPolyIndexLinkedList>& curves);

/// Steps from the head of a curve to its tail, and finds the segment that leads on from each node.
struct CurveSegmentWalk {  // spare
  /// An empty filter accepts all segments.
  explicit CurveSegmentWalk(const QORPolyIndexLinkedList& curve, SegmentPredicate filter = {});
  void Next();
  void FindSegment();

  const QORPolyIndexLinkedList& curve;
  SegmentPredicate filter;
  int handle;  ///< of the node that comes next; 0 at the tail
  QORPolyCopoint* copoint;
  QORPolyOverlaySegment* segment = nullptr;  ///< null when no segment leads to that node
  int side = 0;                              ///< the side of the segment on which the curve runs
};

/// Appends the shortest chain of segments between two points, as its points with both ends. E_FAIL when there
/// is none.
HRESULT GetShortestPathBetweenPoints(QORPolyOverlayPoint* from, QORPolyOverlayPoint* to,
                                     std::vector<QORPolyOverlayPoint*>& path);  // spare

}  // namespace PolyOverlay
