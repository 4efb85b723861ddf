#include "PolyOverlayEdgeImprint.h"

#include <algorithm>
#include <span>
#include <vector>

#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayEdgeSegmentChains.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayRouting.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayReclassifier.h"

namespace PolyOverlay {

EdgeImprint::EdgeImprint(QORPolyBodyOverlay& overlay)
    : _overlay(overlay), _settings(overlay.GetOptions()), _contacts(overlay) {}

void EdgeImprint::SetEdge(QORPolyEdge* edge, int operand) {
  _edge = _overlay.GetOperand(operand) ? GetOrCreateEdgeCell(_overlay.GetOperand(operand), edge) : nullptr;
  if (_edge && !_edge->curve) _edge = nullptr;
  _hasSegments = false;
}

HRESULT EdgeImprint::AddFacePoints(QORPolyOverlayFace* face, std::span<const int> triangles) {
  if (!_edge) return S_OK;
  for (const int vertex : QORPolyCurveVertexIterator(*_edge->curve))
    if (const HRESULT code = AddFacePoints(face, triangles, vertex); FAILED(code)) return code;
  return S_OK;
}

HRESULT EdgeImprint::AddFacePoints(QORPolyOverlayFace* face, std::span<const int> triangles, int vertex) {
  int previous = 0, next = 0;
  if (_edge && face) _edge->GetCurveNeighbours(vertex, previous, next);
  if (next == 0) return S_OK;
  if (const QORPolyOverlayBar* const bar = _edge->GetBar(vertex, next))
    for (const QORPolyCosegment* side : bar->Segments())
      if (!_contacts.IsTentative(side->owner)) return S_OK;

  TolerantPoints found;
  for (const int triangle : triangles) {
    if (FAILED(MakeTriangleBarPoints(_settings, face, triangle, _edge, vertex, next, found,
                                     /*distanceFirst=*/true)))
      return E_FAIL;
    QORPolyOverlayPoint* last = nullptr;
    for (const QORPolyOverlayPoint& prototype : found) {
      QORPolyOverlayPoint* point = nullptr;
      if (FAILED(_contacts.AddPoint(prototype, point)) || (last && FAILED(_contacts.AddSegment(last, point))))
        return E_FAIL;
      _hasSegments |= last && last != point;
      last = point;
    }
  }
  return S_OK;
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

bool HaveCommonBar(std::span<const Bar> a, std::span<const Bar> b) {
  while (!a.empty() && !b.empty()) {
    if (a.front() == b.front()) return true;
    std::span<const Bar>& lower = a.front() < b.front() ? a : b;
    lower = lower.subspan(1);
  }
  return false;
}

}  // namespace

HRESULT EdgeImprint::LinkClusterPoints(std::span<QORPolyOverlayPoint* const> points) {
  const int own = GetSideIndex(_edge), other = 1 - own;
  if (points.size() < 2) return points.empty() ? S_FALSE : S_OK;
  const bool isOnVertex = points[0]->GetSupport(own)->cell->AsVertex();
  if (isOnVertex && points.size() != 2) return S_FALSE;
  // A coarse tolerance lets hundreds of points meet here, of which few are neighbours.
  std::vector<std::vector<Bar>> bars;
  for (const QORPolyOverlayPoint* point : points) bars.push_back(GetBarsAround(point->GetSupport(other)));
  for (std::size_t j = 1; j < points.size(); ++j)
    for (std::size_t i = 0; i < j; ++i) {
      QORPolyOverlayPoint *const p = points[i], *const q = points[j];
      // Where two vertices meet, nothing lies between the points.
      if (isOnVertex && (p->GetSupport(other)->cell->AsVertex() || q->GetSupport(other)->cell->AsVertex()))
        return S_OK;
      QORPolyOverlayPoint crossing;
      QORPolyOverlayPoint* between = p;
      if (!GetFirstCommonSupport(p->GetSupport(other), q->GetSupport(other))) {
        if (!HaveCommonBar(bars[i], bars[j]) ||
            !FindNearestSharedSide(p->side[other], q->side[other], crossing.side[other]))
          continue;
        crossing.side[own].SetSupport(p->GetSupport(own));
        crossing.side[own].ProjectOnSupport(p->side[own].GetPosition());
        crossing.SetPosition(crossing.side[0].GetPosition());
        QORPolyOverlayReclassifier(_settings.options).ReclassifyTipContact(crossing);
        if (FAILED(_contacts.AddPoint(crossing, between))) return E_FAIL;
      }
      if (FAILED(_contacts.AddSegment(p, between)) || FAILED(_contacts.AddSegment(between, q))) return E_FAIL;
    }
  return S_OK;
}

HRESULT EdgeImprint::Finalize() {
  if (!_edge || _contacts.IsEmpty()) return S_FALSE;
  HRESULT code = S_OK;
  std::vector<QORPolyOverlayPoint*> cluster;
  for (const int vertex : QORPolyCurveVertexIterator(*_edge->curve)) {
    const QORPolyOverlayTip* const tip = _edge->GetTip(vertex);
    if (!tip || FAILED(code)) continue;
    cluster.clear();
    for (const QORPolyCopoint* side : tip->Points())
      if (_contacts.IsTentative(side->owner)) cluster.push_back(side->GetPoint());
    code = LinkClusterPoints(cluster);
  }
  if (SUCCEEDED(code)) _contacts.SelectChains(*_edge, TentativeContacts::SmallGaps);
  _contacts.RemoveRest();
  if (SUCCEEDED(code) && _hasSegments) code = ProcessEdgeSegmentChains(*_edge);
  return FAILED(code) ? code : S_OK;
}

}  // namespace PolyOverlay
