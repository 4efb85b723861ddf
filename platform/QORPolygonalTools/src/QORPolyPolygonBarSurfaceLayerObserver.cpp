/*
 * Keeps the surfaces attached to bars in step with edits of the polygon. A merge is left to the
 * layer, while a split gives the new piece the surface of the old bar, if it has one.
 */
#include "QORPolyPolygonBarSurfaceLayerObserver.h"

HRESULT QORPolyPolygonBarSurfaceLayerObserver::PrepareToMergeBars(QORPolyBar2D* kept, QORPolyBar2D* gone) {
  _layer.Merge(kept, gone);
  return S_OK;
}

HRESULT QORPolyPolygonBarSurfaceLayerObserver::ReactToSplitBar(QORPolyBar2D* bar, QORPolyVertex2D*,
                                                               QORPolyBar2D* newBar) {
  if (const auto surface = _layer.Get(bar)) _layer.Set(newBar, *surface);
  return S_OK;
}
