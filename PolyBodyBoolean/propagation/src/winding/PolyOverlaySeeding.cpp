#include "PolyOverlaySeeding.h"

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayExactVertexCache.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

QORPolyOverlayExactPoint GetVertexHandle(QORPolyOverlayFace* face, int vertex) {
  OrientedTriangle corner;
  corner.face = face;
  corner.vertex[0] = vertex;
  return corner.GetExactPosition(0);
}

bool AreTipsCoinciding(const QORPolyOverlayFace* faceA, int a, const QORPolyOverlayFace* faceB, int b) {
  if (MakeTipKey(faceA, a) == MakeTipKey(faceB, b)) return true;
  const QORPolyOverlayTip* const tipA = faceA->GetTip(a);
  const QORPolyOverlayTip* const tipB = faceB->GetTip(b);
  return tipA && tipB && faceA->GetOverlay().FindPoint(tipA, tipB);
}

HRESULT IsCoTipEdgeHidden(std::span<const OrientedTriangle> fan, QORPolyGeodesicIntersector& view,
                          const QORPolyOverlayExactPoint& from, const SeedEdgeRecord& bar) {
  using Intersector = QORPolyGeodesicIntersector;
  constexpr HRESULT visible = 0, hidden = 1;
  for (const OrientedTriangle& around : fan) {
    const int meeting = view.Intersect(from, bar.otherEnd, around.GetExactPosition(1), around.GetExactPosition(2));
    if (meeting < 0) return E_FAIL;
    if (meeting == Intersector::Crossing) return hidden;
    if (meeting == Intersector::Apart) continue;
    const Intersector::Touch& touch = view.GetTouch();
    if (touch.endOfFirst == Intersector::Touch::NoEnd) return hidden;
    if (touch.endOfFirst == 1 && touch.IsEndToEnd() &&
        !AreTipsCoinciding(around.face, around.vertex[touch.endOfSecond + 1], bar.face, bar.otherVertex))
      return E_FAIL;
  }
  return visible;
}

}  // namespace PolyOverlay
