/*
 * Orders the segments that lie on one edge into chains and has each chain snapped as a curve.
 * CollectEdgeSegmentChains takes each side not yet visited, walks back to where its chain starts,
 * then forward to its end, marking segments as it goes. ProcessEdgeSegmentChains gathers all
 * chains first and only then snaps them, so that no segment list is being walked meanwhile.
 */
#include "PolyOverlayEdgeSegmentChains.h"

#include <vector>

#include "PolyOverlayCurveSnapping.h"
#include "PolyOverlaySegmentChains.h"
#include "QORPolyOverlayEdge.h"

namespace PolyOverlay {

namespace {

QORPolyCopoint* GetOtherEnd(const QORPolyCosegment* side, const QORPolyCopoint* end) {
  return side->GetSegment()->begin == end->GetPoint() ? side->GetEndCopoint() : side->GetBeginCopoint();
}

/// Returns the side that goes on along the edge at one end of `side`, or null. A curve ends at a vertex of
/// the body.
QORPolyCosegment* Continue(const QORPolyOverlayEdge& edge, const QORPolyCosegment* side,
                           const QORPolyCopoint* end) {
  QORPolyOverlaySegment* const next =
      end->support->cell == &edge ? GetNextSegmentOfChain(end->GetPoint(), side->GetSegment()) : nullptr;
  // Either side of the next segment may be the one on this edge.
  for (int i = 0; next && i < 2; ++i)
    if (next->side[i].support->cell == &edge) return &next->side[i];
  return nullptr;
}

}  // namespace

EdgeSegmentSideIterator::EdgeSegmentSideIterator(const QORPolyOverlayEdge& edge) {
  const auto append = [&](const QORPolyOverlayElement* element) {
    // Tips at the ends of the curve can belong to a vertex; their segments are left out.
    if (!element || element->cell != &edge) return;
    for (QORPolyCosegment* side : element->Segments()) _items.push_back(side);
  };
  if (!edge.curve) return;
  for (const int vertex : QORPolyCurveVertexIterator(*edge.curve)) {
    int previous = 0, next = 0;
    edge.GetCurveNeighbours(vertex, previous, next);
    append(edge.GetTip(vertex));
    if (next != 0) append(edge.GetBar(vertex, next));
  }
}

void FindEdgeSegmentChainStart(const QORPolyOverlayEdge& edge, QORPolyCosegment* side, QORPolyCopoint*& start,
                               QORPolyCosegment*& firstSide) {
  start = nullptr;
  firstSide = nullptr;
  const QORPolyOverlayBar* const bar = side->support->AsBar();
  QORPolyCopoint *const begin = side->GetBeginCopoint(), *const end = side->GetEndCopoint();
  // A side that is not on a bar, or has both ends at one parameter, gives no direction to walk in,
  // so both results stay null.
  if (!bar || !begin || !end || bar->GetParameter(begin) == bar->GetParameter(end)) return;
  start = bar->GetParameter(begin) < bar->GetParameter(end) ? begin : end;
  firstSide = side;
  // Goes back segment by segment. In a closed chain the walk stops when it comes round to the side
  // it began with.
  for (QORPolyCosegment* before;
       (before = Continue(edge, firstSide, start)) && before->owner != side->owner;) {
    start = GetOtherEnd(before, start);
    firstSide = before;
  }
}

void BuildEdgeSegmentChain(QORPolyOverlayEdge& edge, QORPolyCosegment* side, Marks& visited,
                           const ChainSink& sink) {
  QORPolyIndexLinkedList chain;
  chain.owner = &edge;
  QORPolyCopoint* copoint = nullptr;
  FindEdgeSegmentChainStart(edge, side, copoint, side);
  if (copoint) chain.Append(copoint);
  // The start and one copoint per segment are appended, so 3 segments give 4 copoints. Set fails
  // on a segment already walked, which ends a closed chain.
  for (; side && visited.Set(side->owner); side = Continue(edge, side, copoint)) {
    copoint = GetOtherEnd(side, copoint);
    chain.Append(copoint);
  }
  // Without a start, the chain passed on is empty.
  sink(chain);
}

void CollectEdgeSegmentChains(QORPolyOverlayEdge& edge, const ChainSink& sink) {
  if (!edge.curve) return;
  Marks visited;
  for (QORPolyCosegment* side : EdgeSegmentSideIterator(edge))
    if (!visited.Has(side->owner)) BuildEdgeSegmentChain(edge, side, visited, sink);
}

void ProcessEdgeSegmentChains(QORPolyOverlayEdge& edge) {
  std::vector<QORPolyIndexLinkedList> chains;
  CollectEdgeSegmentChains(edge, [&](QORPolyIndexLinkedList& chain) { chains.push_back(std::move(chain)); });
  for (QORPolyIndexLinkedList& chain : chains) SnapCurve(chain);
}

}  // namespace PolyOverlay
