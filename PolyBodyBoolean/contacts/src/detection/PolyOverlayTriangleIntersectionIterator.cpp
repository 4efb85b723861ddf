/*
 * Tells where the current point of a contact record lies on each side: its place, its weights and
 * the overlay element under it. The kind of place (corner, edge or inside) decides how the weights
 * are found. A point that is in the overlay already gives its stored coordinates instead.
 */
#include "PolyOverlayTriangleIntersectionIterator.h"

#include <algorithm>

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {

using Place = QORPolyIntersectionPoint;

HRESULT TriangleIntersectionIterator::GetLocation(int side, int& place, double weights[3]) const {
  place = Get().place.GetEdges(side);
  std::fill_n(weights, 3, 0.0);
  // A single vertex has no edges to weigh, so the weights stay zero.
  if (_record->sides[side].nbVertices < 2) return S_OK;
  const int k = Get().place.GetNumber(side);
  switch (Get().place.GetKind(side)) {
    case Place::Corner:
      weights[k] = 1;
      return S_OK;
    case Place::Edge:
      // Edge k runs from corner k to the next, so edge 2 fills weights 2 and 0, and weight 1 stays
      // zero.
      return Get().GetEdgeCoordinates(side, weights[k], weights[(k + 1) % 3]);
    default:
      return Get().GetTriangleCoordinates(side, weights);
  }
}

HRESULT TriangleIntersectionIterator::GetSupportCoordinates(const QORPolyBodyOverlay& overlay, int side,
                                                            double weights[3],
                                                            QORPolyOverlayElement*& element) const {
  const ContactSide& own = _record->sides[side];
  std::fill_n(weights, 3, 0.0);
  element = GetOrAddSupport(overlay, own, Get().place.GetEdges(side));
  if (!element) return E_FAIL;
  if (const QORPolyOverlayPoint* point = GetOverlayPoint()) {
    // The comparison serves as an index: 0 if the first side's support is the element, otherwise
    // 1.
    point->side[point->side[0].support != element].GetBarycentricCoordinates(weights[0], weights[1],
                                                                             weights[2]);
    return S_OK;
  }
  if (own.nbVertices != 3) return S_OK;
  if (element->IsTriangle()) return Get().GetTriangleCoordinates(side, weights);
  if (element->IsTip()) {
    weights[0] = 1;
    return S_OK;
  }
  const Tip start = MakeTipKey(overlay.GetCell(own.cellId), own.vertices[Get().place.GetNumber(side)]);
  // The element may run against the triangle's edge. Weights 0.25 and 0.75 along the edge are then
  // stored as 0.75 and 0.25, to follow the element's own vertices.
  const bool isReversed = start != GetVertexKey(element, 0);
  return Get().GetEdgeCoordinates(side, weights[isReversed], weights[!isReversed]);
}

// Returns null if the point is not in the overlay or neither of its supports is the expected
// element.
QORPolyCopoint* TriangleIntersectionIterator::GetCopointOnSide(int side) const {
  QORPolyOverlayPoint* point = GetOverlayPoint();
  if (!point) return nullptr;
  const QORPolyOverlayElement* expected =
      GetOrAddSupport(*point->GetSupport(0)->GetOverlay(), _record->sides[side], Get().place.GetEdges(side));
  for (QORPolyCopoint& copoint : point->side)
    if (GetExplicitElement(copoint.support) == expected) return &copoint;
  return nullptr;
}

Tip TriangleIntersectionIterator::GetTipKey(const QORPolyBodyOverlay& overlay, int side) const {
  const ContactSide& own = _record->sides[side];
  // Away from a corner the key is null.
  if (Get().place.GetKind(side) != Place::Corner) return {};
  return MakeTipKey(overlay.GetCell(own.cellId), own.vertices[Get().place.GetNumber(side)]);
}

bool TriangleIntersectionIterator::IsSameTip(const QORPolyBodyOverlay& overlay) const {
  const Tip first = GetTipKey(overlay, 0);
  // Without the null test, two points that both lie off the corners could pass for one tip.
  return !first.IsNull() && first == GetTipKey(overlay, 1);
}

}  // namespace PolyOverlay
