/*
 * Strings segments together into curves, which are lists of copoints linked by index, and finds
 * ways along segments. A SegmentFilter selects the segments and their direction,
 * SegmentChainWalker puts them in order, and a builder between the two collects each chain and
 * hands it to the filter's AddCurve. CurveSegmentWalk goes the other way and finds the segment for
 * each step of a finished curve. The shortest path needs no curve and searches the points
 * directly.
 */
#include "PolyOverlayCurves.h"

#include <algorithm>
#include <limits>

#include "PolyAStar.h"
#include "QORPolyOverlayCell.h"

int QORPolyIndexLinkedList::Insert(QORPolyCopoint* value, int after) {
  // Node 0 is no entry but closes the ring, so inserting after 0 puts the value at the head. Freed
  // nodes form a stack through `previous`: after 3 and then 5 are removed, the next two calls
  // return 5 and 3. A handle is an index and stays good when the vector grows.
  const int handle = _firstFree != 0 ? _firstFree : static_cast<int>(_nodes.size());
  if (_firstFree == 0) _nodes.emplace_back();
  _firstFree = _nodes[handle].previous;
  // The new node must read its successor before the neighbours are relinked, as
  // `_nodes[after].next` is overwritten below.
  _nodes[handle] = {value, after, _nodes[after].next};
  _nodes[_nodes[after].next].previous = handle;
  _nodes[after].next = handle;
  ++_count;
  return handle;
}

HRESULT QORPolyIndexLinkedList::Remove(int handle) {
  // A null value marks a free node, so removing a handle twice fails instead of damaging the free
  // list. Handle 0 is refused because the ring depends on it. A removed handle can later name
  // another copoint.
  if (handle < 1 || handle >= std::ssize(_nodes) || !_nodes[handle].value) return E_FAIL;
  const Node node = _nodes[handle];
  _nodes[node.previous].next = node.next;
  _nodes[node.next].previous = node.previous;
  _nodes[handle] = {nullptr, _firstFree, 0};
  _firstFree = handle;
  --_count;
  return S_OK;
}

QORPolyBodyOverlay* QORPolyIndexLinkedList::GetOverlay() const {
  // Without an owner the overlay comes from the support of the head copoint, so an empty list
  // without an owner gives null.
  if (owner) return &owner->GetOverlay();
  return _count > 0 ? Get(GetHead())->support->GetOverlay() : nullptr;
}

namespace PolyOverlay {

namespace {

/// The side of the segment that begins or ends at the copoint.
const QORPolyCosegment& GetSideAt(const QORPolyOverlaySegment* segment, const QORPolyCopoint* copoint) {
  const QORPolyCosegment& first = segment->side[0];
  // The comparison serves as the index: 0 if the first side has the copoint at this end, otherwise
  // 1. The second side is not checked, so the copoint must belong to the segment.
  return segment->side[(segment->begin == copoint->GetPoint() ? first.GetBeginCopoint()
                                                              : first.GetEndCopoint()) != copoint];
}

class CurveBuilder final : public SegmentChainVisitor {
 public:
  explicit CurveBuilder(SegmentFilter& sink) : _sink(sink) {}

  int GetDirection(QORPolyOverlaySegment* segment) override { return _sink.GetDirection(segment); }
  bool Accept(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    return _sink.Accept(point, segment);
  }
  QORPolyOverlaySegment* GetNext(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    return _sink.GetNext(point, segment);
  }

  void Emit(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    // A chain starts on side 0 of its first point. After that each copoint is the far end of the
    // segment side that the previous one lies on, so the curve keeps to one side from segment to
    // segment. The last point comes without a segment.
    QORPolyCopoint* const copoint = _next ? _next : &point->side[0];
    _curve.Append(copoint);
    if (!segment) return;
    const QORPolyCosegment& side = GetSideAt(segment, copoint);
    _next = segment->begin == point ? side.GetEndCopoint() : side.GetBeginCopoint();
  }

  void EndChain() override {
    // A closed chain brings its first copoint again at the end: A, B, C, A loses the tail and
    // keeps three. Copoints are compared, not points, so a chain that returns on the other side of
    // its first point stays open.
    _curve.isClosed = _curve.GetCount() > 2 && _curve.Get(_curve.GetHead()) == _curve.Get(_curve.GetTail());
    if (_curve.isClosed) _curve.Remove(_curve.GetTail());
    if (_curve.GetCount() > 0) _sink.AddCurve(_curve);
    // AddCurve may have moved the list away, and the next chain must start with an empty one and
    // again on side 0.
    _curve = {};
    _next = nullptr;
  }

 private:
  SegmentFilter& _sink;
  QORPolyIndexLinkedList _curve;
  QORPolyCopoint* _next = nullptr;
};

/// A point as a node of a search, ordered by its id.
struct PointNode {
  QORPolyOverlayPoint* point;
  // Equality compares the pointers and the order compares the ids, so the two agree only while
  // different points have different ids.
  bool operator==(const PointNode&) const = default;
  auto operator<=>(const PointNode& other) const { return point->id <=> other.point->id; }
};

}  // namespace

int SegmentFilter::GetDirection(QORPolyOverlaySegment* segment) {
  if (!_predicate(segment)) return 0;
  // A result of 0 means that the segment is left out, so an accepted segment with multiplicity 0
  // counts as 1.
  return segment->multiplicity != 0 ? segment->multiplicity : 1;
}

HRESULT BuildCurvesFromSegments(std::span<QORPolyOverlaySegment* const> segments, SegmentFilter& sink) {
  CurveBuilder builder(sink);
  const HRESULT code = SegmentChainWalker(builder).WalkList(segments);
  // Success is reported as S_FALSE, not S_OK, so callers have to test with FAILED.
  return FAILED(code) ? code : S_FALSE;
}

HRESULT BuildCurvesFromOverlay(const QORPolyBodyOverlay& overlay, SegmentFilter& sink) {
  CurveBuilder builder(sink);
  const HRESULT code = SegmentChainWalker(builder).WalkAll(overlay);
  return FAILED(code) ? code : S_FALSE;
}

HRESULT BuildContactCurves(const QORPolyBodyOverlay& overlay,
                           std::function<bool(const QORPolyOverlaySegment*)> predicate,
                           std::vector<QORPolyIndexLinkedList>& curves) {
  class Collector final : public SegmentFilter {
   public:
    Collector(std::function<bool(const QORPolyOverlaySegment*)> accepts,
              std::vector<QORPolyIndexLinkedList>& curves)
        : SegmentFilter(std::move(accepts)), _curves(curves) {}
    // Curves are added behind those already in the vector. The list is moved out of the builder,
    // which resets its own afterwards.
    void AddCurve(QORPolyIndexLinkedList& curve) override { _curves.push_back(std::move(curve)); }

   private:
    std::vector<QORPolyIndexLinkedList>& _curves;
  };
  Collector collector(std::move(predicate), curves);
  return BuildCurvesFromOverlay(overlay, collector);
}

CurveSegmentWalk::CurveSegmentWalk(const QORPolyIndexLinkedList& curve_, SegmentPredicate filter_)
    : curve(curve_),
      filter(filter_),
      handle(curve.GetNext(curve.GetHead())),
      copoint(curve.Get(curve.GetHead())) {
  FindSegment();
}

void CurveSegmentWalk::Next() {
  // The end of the last step becomes the start of this one, so it must be read before `handle`
  // moves on.
  copoint = curve.Get(handle);
  if (handle != 0) handle = curve.GetNext(handle);
  FindSegment();
}

void CurveSegmentWalk::FindSegment() {
  segment = nullptr;
  // A null `segment` alone does not mean the end of the walk: it also occurs when no accepted
  // segment joins the two points. The end is reached when `handle` is 0.
  if (handle == 0) return;
  for (QORPolyOverlaySegment* around : SegmentsAround(copoint->GetPoint()))
    if (around->GetOtherPoint(copoint->GetPoint()) == curve.Get(handle)->GetPoint() &&
        (!filter || filter(around))) {
      segment = around;
      // The side is the one that the start copoint lies on, as two points joined by a segment have
      // two such sides.
      side = GetSideAt(segment, copoint).IsSecondSide();
      return;
    }
}

HRESULT GetShortestPathBetweenPoints(QORPolyOverlayPoint* from, QORPolyOverlayPoint* to,
                                     std::vector<QORPolyOverlayPoint*>& path) {
  const auto distance = [](const QORPolyOverlayPoint* a, const QORPolyOverlayPoint* b) {
    return a->side[0].GetPosition().DistanceTo(b->side[0].GetPosition());
  };
  const auto neighbours = [&](const PointNode& node, std::map<PointNode, double>& steps) {
    // Several segments between the same two points share one entry, which loses nothing as their
    // length is the same.
    for (const QORPolyOverlaySegment* segment : SegmentsAround(node.point))
      steps[{segment->GetOtherPoint(node.point)}] = distance(segment->begin, segment->end);
    return S_OK;
  };
  std::vector<PointNode> nodes;
  double length = 0;
  if (Poly::AStar(
          PointNode{from}, PointNode{to}, neighbours,
          [&](const PointNode& node) { return distance(node.point, to); }, std::numeric_limits<double>::max(),
          length, &nodes) != S_OK)
    return E_FAIL;
  // The points are appended to what `path` already holds, and on failure it stays unchanged.
  for (const PointNode& node : nodes) path.push_back(node.point);
  return S_OK;
}

}  // namespace PolyOverlay
