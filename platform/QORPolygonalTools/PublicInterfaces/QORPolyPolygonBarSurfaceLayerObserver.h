#pragma once

#include "QORPolyPolygonBarSurfaceLayer.h"
#include "QORPolyPolygonObserver2D.h"

/// Registered on a polygon, keeps the surfaces of the bars up to date: both pieces of a split bar have its
/// surface.
class QOR_EXPORT QORPolyPolygonBarSurfaceLayerObserver : public QORPolyPolygonObserver2D {
 public:
  explicit QORPolyPolygonBarSurfaceLayerObserver(QORPolyPolygonBarSurfaceLayer& layer) : _layer(layer) {}

  HRESULT PrepareToMergeBars(QORPolyBar2D* kept, QORPolyBar2D* gone) override;
  HRESULT ReactToSplitBar(QORPolyBar2D*, QORPolyVertex2D*, QORPolyBar2D* newBar) override;

 private:
  QORPolyPolygonBarSurfaceLayer& _layer;
};
