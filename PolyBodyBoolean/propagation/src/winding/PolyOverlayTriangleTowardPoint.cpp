/*
 * Finds the triangle that a target point faces first from a given triangle, bar or tip, and on
 * which side of it the target lies. A triangle answers for itself. For a bar, the triangles around
 * it are sorted by angle, starting at the target, and the first is taken. A tip is reduced to that
 * case by finding a bar there that no triangle separates from the target. S_FALSE means that there
 * is no such triangle, E_FAIL that the position allows no clear answer.
 */
#include "PolyOverlayTriangleTowardPoint.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyGeodesicIntersector.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

using Point = QORPolyOverlayExactPoint;

/// Returns null when the target lies on the line of the fan's bar.
const OrientedTriangle* FindFirstAroundBar(const EdgeTriangles& fan, const QORMathPoint& target) {
  if (fan.empty()) return nullptr;
  const QORMathPoint a = fan[0].GetPosition(0), b = fan[0].GetPosition(1);
  // A target on the bar's line gives no direction around the bar from which the order could start.
  if (QORPolyExactArithmetic(QORPolyExactArithmetic::Floating).AreColinear(a, b, target)) return nullptr;
  return &fan[TrianglesAroundBarOrder({fan.begin(), fan.end()}, Point(a), Point(b), Point(target))
                  .GetIndex(0)];
}

/// Fills the fan with the triangles around a bar at the tip to which the target has a free way.
HRESULT FindFreeBar(const QORPolyOverlayTip* tip, const QORMathPoint& target, EdgeTriangles& fan) {
  QORPolyGeodesicIntersector intersector(tip->position);
  for (const OrientedTriangle& around : TipTriangleIterator(tip))
    for (const int k : {1, 2}) {
      const Point neighbour(around.GetPosition(k));
      // Opposite directions are joined by no single shortest arc, so such a neighbour cannot be
      // tested.
      if (intersector.ArePointsAndOriginColinear(neighbour, Point(target)) &&
          intersector.ArePointsOnOppositeSides(neighbour, Point(target)))
        continue;
      const HRESULT code = FindCrossingAroundTip(tip, intersector, target, around.face, around.vertex[k]);
      if (code == S_FALSE) continue;
      int a = around.vertex[0], b = around.vertex[k];
      QORPolyOverlayCell* const owner = GetOverlayCellOfBar(around.face, a, b);
      if (code == S_OK) fan.Build(owner, a, b);
      return code;
    }
  return S_FALSE;
}

}  // namespace

// The outputs are cleared first, so with a result other than S_OK they stay null and 0.
HRESULT FindTriangleTowardPoint(QORPolyOverlayElement* element, const QORMathPoint& target,
                                QORPolyOverlayFace*& face, int& triangle, int& orientation) {
  face = nullptr;
  triangle = orientation = 0;
  if (!element || !element->cell) return S_FALSE;
  if (const QORPolyOverlayTriangle* own = element->AsTriangle()) {
    orientation = QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)
                      .Orientation3D(own->corner[0], own->corner[1], own->corner[2], target);
    if (orientation == 0) return E_FAIL;
    face = own->GetFace();
    triangle = own->index;
    return S_OK;
  }

  EdgeTriangles fan;
  if (element->IsBar()) fan.Build(element->AsBar());
  if (const HRESULT code = element->IsTip() ? FindFreeBar(element->AsTip(), target, fan) : S_OK; code != S_OK)
    return code;
  const OrientedTriangle* const first = FindFirstAroundBar(fan, target);
  if (!first) return S_FALSE;
  face = first->face;
  triangle = first->triangle;
  // The order starts at the target and reaches the triangle from there, so the target is on the
  // side opposite to its turning sense: an orientation of 1 gives -1.
  orientation = -first->GetOrientation();
  return S_OK;
}

// Follows the arc from the target to the neighbour, as seen from the tip at which the intersector
// must be centred. S_OK means a free way, S_FALSE that a triangle is in between.
HRESULT FindCrossingAroundTip(const QORPolyOverlayTip* tip, QORPolyGeodesicIntersector& intersector,
                              const QORMathPoint& target, const QORPolyOverlayFace* face, int neighbour) {
  const QORMathPoint position = GetCellVertexPosition(face, neighbour);
  for (const OrientedTriangle& around : TipTriangleIterator(tip)) {
    const auto result = intersector.Intersect(target, position, around.GetPosition(1), around.GetPosition(2));
    if (result == QORPolyGeodesicIntersector::Apart) continue;
    if (result < 0) return E_FAIL;
    const QORPolyGeodesicIntersector::Touch& touch = intersector.GetTouch();
    if (result == QORPolyGeodesicIntersector::Crossing || !touch.IsEndToEnd()) return S_FALSE;
    // The one touch allowed is at the neighbour itself, which is end 1 of the first arc. Ends 0
    // and 1 of the second arc are corners 1 and 2 of the triangle, and the keys tell whether that
    // corner is the same tip.
    if (touch.endOfFirst != 1 ||
        MakeTipKey(around.face, around.vertex[1 + touch.endOfSecond]) != MakeTipKey(face, neighbour))
      return E_FAIL;
  }
  return S_OK;
}

}  // namespace PolyOverlay
