/*
 * Builds a polygon in which everything enclosed is solid: the run overlays the bars added before
 * and then marks only unbounded faces as holes. Without a polygon these calls do nothing but
 * return E_FAIL.
 */
#include "QORPolySolidBuilder2D.h"

#include "QORPolyFaceIter2D.h"
#include "QORPolyPolygonOverlay2D.h"

HRESULT QORPolySolidBuilder2D::AddVertex(const QORMathPoint2D& position, QORPolyVertex2D*& vertex) {
  return _polygon ? _polygon->AddVertex(position, vertex) : E_FAIL;
}

HRESULT QORPolySolidBuilder2D::AddBar(QORPolyVertex2D* start, QORPolyVertex2D* end, QORPolyBar2D*& bar) {
  return _polygon ? _polygon->AddBar(start, end, bar) : E_FAIL;
}

HRESULT QORPolySolidBuilder2D::Run() {
  if (!_polygon) return E_FAIL;
  const HRESULT result = QORPolyPolygonOverlay2D(QORPolyPolygonOverlayOptions2D()).Run(*_polygon);
  // Done even if the overlay failed; its code is returned afterwards.
  for (QORPolyFaceIter2D face(*_polygon); !face.End(); ++face)
    _polygon->SetHoleFace(*face, (*face)->isUnbounded);
  return result;
}
