#pragma once

#include <functional>

#include "PolyOverlayMarks.h"
#include "PolyOverlayWalk.h"
#include "QORPolyIndexLinkedList.h"

// The contact segments on the tips and bars of one edge, as curves along it.
namespace PolyOverlay {

/// Gets each curve, and may move from it.
using ChainSink = std::function<void(QORPolyIndexLinkedList&)>;

/// The sides of segments on the bars and inner tips of an edge, along its curve.
class EdgeSegmentSideIterator : public Walk<QORPolyCosegment*, 16> {
 public:
  explicit EdgeSegmentSideIterator(const QORPolyOverlayEdge& edge);
};

/// Snaps each curve of the edge. Throws `Poly::ExceptionHR`.
void ProcessEdgeSegmentChains(QORPolyOverlayEdge& edge);
/// Finds the longest curves without a branch. Each begins at its end that comes first along the edge.
void CollectEdgeSegmentChains(QORPolyOverlayEdge& edge, const ChainSink& sink);
/// Gives the sink the curve through one side, and marks its segments. The curve is empty when there is no
/// start.
void BuildEdgeSegmentChain(QORPolyOverlayEdge& edge, QORPolyCosegment* side, Marks& visited,
                           const ChainSink& sink);
/// Writes two nulls when the side has no length along the edge.
void FindEdgeSegmentChainStart(const QORPolyOverlayEdge& edge, QORPolyCosegment* side, QORPolyCopoint*& start,
                               QORPolyCosegment*& firstSide);

}  // namespace PolyOverlay
