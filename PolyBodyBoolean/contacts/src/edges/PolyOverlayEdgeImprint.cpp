/*
 * Records where one edge of an operand touches faces of the other, as points and segments that
 * stay tentative until the edge is done. SetEdge chooses the edge, AddFacePoints is then called
 * with the triangles that may touch, and Finalize joins points that meet at one tip, selects
 * chains and drops what is left. The calls must come in that order, because they share _edge and
 * _contacts.
 */
#include "PolyOverlayEdgeImprint.h"

#include <algorithm>
#include <span>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayEdgeSegmentChains.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayRouting.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayReclassifier.h"

namespace PolyOverlay {

EdgeImprint::EdgeImprint(QORPolyBodyOverlay& overlay)
    : _overlay(overlay), _settings(overlay.GetOptions()), _contacts(overlay) {}

void EdgeImprint::SetEdge(QORPolyEdge* edge, int operand) {
  QOR_ASSERT(_contacts.IsEmpty());  // the edge before has been finished
  _edge = _overlay.GetOperand(operand) ? GetOrCreateEdgeCell(_overlay.GetOperand(operand), edge) : nullptr;
  if (_edge && !_edge->curve) _edge = nullptr;
  _hasSegments = false;
}

void EdgeImprint::AddFacePoints(QORPolyOverlayFace* face, std::span<const int> triangles) {
  if (!_edge) return;
  for (const int vertex : QORPolyCurveVertexIterator(*_edge->curve)) AddFacePoints(face, triangles, vertex);
}

void EdgeImprint::AddFacePoints(QORPolyOverlayFace* face, std::span<const int> triangles, int vertex) {
  int previous = 0, next = 0;
  if (_edge && face) _edge->GetCurveNeighbours(vertex, previous, next);
  // A neighbour of 0 means that no bar follows this vertex. A null edge or face ends here too.
  if (next == 0) return;
  // A segment on this bar that is not tentative was there before this edge was imprinted, so the
  // bar is left as it is.
  if (const QORPolyOverlayBar* const bar = _edge->GetBar(vertex, next))
    for (const QORPolyCosegment* side : bar->Segments())
      if (!_contacts.IsTentative(side->owner)) return;

  TolerantPoints found;
  for (const int triangle : triangles) {
    MakeTriangleBarPoints(_settings, face, triangle, _edge, vertex, next, found, /*distanceFirst=*/true);
    QORPolyOverlayPoint* last = nullptr;
    for (const QORPolyOverlayPoint& prototype : found) {
      QORPolyOverlayPoint* point = _contacts.AddPoint(prototype);
      // Points of one triangle are joined in the order found. AddPoint may return the same point
      // for two prototypes, which must not count as a segment.
      if (last) _contacts.AddSegment(last, point);
      _hasSegments |= last && last != point;
      last = point;
    }
  }
}

namespace {

/// Returns the bars of all triangles around the element, in order.
std::vector<Bar> GetBarsAround(QORPolyOverlayElement* element) {
  std::vector<Bar> bars;
  IterateOnElementTriangles(element, [&](const Triangle& key, int triangle) {
    Bar edges[3];
    if (SUCCEEDED(GetTriangleBarHandles(element->GetOverlay()->GetFace(key.cellId), triangle, edges)))
      bars.insert(bars.end(), edges, edges + 3);
    return S_OK;
  });
  std::ranges::sort(bars);
  return bars;
}

// Walks both lists at once and drops the lower front bar each time, so both must be sorted. For
// {1, 3} and {2, 3}, 1 and then 2 are dropped before 3 matches.
bool HaveCommonBar(std::span<const Bar> a, std::span<const Bar> b) {
  while (!a.empty() && !b.empty()) {
    if (a.front() == b.front()) return true;
    std::span<const Bar>& lower = a.front() < b.front() ? a : b;
    lower = lower.subspan(1);
  }
  return false;
}

}  // namespace

// All points lie at one tip of the edge, so their supports on the other operand decide how a pair
// is joined: directly if they have a common support, or through a new point on a bar between them.
void EdgeImprint::LinkClusterPoints(std::span<QORPolyOverlayPoint* const> points) {
  const int own = GetSideIndex(_edge), other = 1 - own;
  if (points.size() < 2) return;
  const bool isOnVertex = points[0]->GetSupport(own)->cell->AsVertex();
  if (isOnVertex && points.size() != 2) return;
  // A coarse tolerance lets hundreds of points meet here, of which few are neighbours.
  std::vector<std::vector<Bar>> bars;
  // Entry i belongs to points[i]. The lists are made once because the pairs grow fast: 200 points
  // give 200 * 199 / 2 = 19900 of them.
  for (const QORPolyOverlayPoint* point : points) bars.push_back(GetBarsAround(point->GetSupport(other)));
  for (std::size_t j = 1; j < points.size(); ++j)
    for (std::size_t i = 0; i < j; ++i) {
      QORPolyOverlayPoint *const p = points[i], *const q = points[j];
      // Where two vertices meet, nothing lies between the points.
      if (isOnVertex && (p->GetSupport(other)->cell->AsVertex() || q->GetSupport(other)->cell->AsVertex()))
        return;
      QORPolyOverlayPoint crossing;
      // If the supports meet, between stays p, so the first AddSegment below gets p twice and the
      // second joins p to q.
      QORPolyOverlayPoint* between = p;
      if (!GetFirstCommonSupport(p->GetSupport(other), q->GetSupport(other))) {
        if (!HaveCommonBar(bars[i], bars[j]) ||
            !FindNearestSharedSide(p->side[other], q->side[other], crossing.side[other]))
          continue;
        crossing.side[own].SetSupport(p->GetSupport(own));
        crossing.side[own].ProjectOnSupport(p->side[own].GetPosition());
        crossing.SetPosition(crossing.side[0].GetPosition());
        QORPolyOverlayReclassifier(_settings.options).ReclassifyTipContact(crossing);
        between = _contacts.AddPoint(crossing);
      }
      _contacts.AddSegment(p, between);
      _contacts.AddSegment(between, q);
    }
}

void EdgeImprint::Finalize() {
  if (!_edge || _contacts.IsEmpty()) return;
  std::vector<QORPolyOverlayPoint*> cluster;
  for (const int vertex : QORPolyCurveVertexIterator(*_edge->curve)) {
    const QORPolyOverlayTip* const tip = _edge->GetTip(vertex);
    if (!tip) continue;
    cluster.clear();
    for (const QORPolyCopoint* side : tip->Points())
      if (_contacts.IsTentative(side->owner)) cluster.push_back(side->GetPoint());
    LinkClusterPoints(cluster);
  }
  // Selection has to come before RemoveRest, and snapping after it, or ProcessEdgeSegmentChains
  // would also walk segments that are about to go.
  _contacts.SelectChains(*_edge, TentativeContacts::SmallGaps);
  _contacts.RemoveRest();
  if (_hasSegments) ProcessEdgeSegmentChains(*_edge);
}

}  // namespace PolyOverlay
