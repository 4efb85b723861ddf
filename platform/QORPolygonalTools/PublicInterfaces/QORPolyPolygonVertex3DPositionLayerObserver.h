#pragma once

#include "QORPolyPolygonObserver2D.h"
#include "QORPolyPolygonVertex3DPositionLayer.h"

/// Registered on a polygon, keeps the positions in space up to date: a vertex that splits a bar gets a point
/// between those of the bar's ends, unless it has one.
class QOR_EXPORT QORPolyPolygonVertex3DPositionLayerObserver : public QORPolyPolygonObserver2D {
 public:
  explicit QORPolyPolygonVertex3DPositionLayerObserver(QORPolyPolygonVertex3DPositionLayer& layer)
      : _layer(layer) {}

  HRESULT PrepareToMergeVertices(QORPolyVertex2D* kept, QORPolyVertex2D* gone) override;
  HRESULT ReactToSplitBar(QORPolyBar2D*, QORPolyVertex2D*, QORPolyBar2D* newBar) override;

 private:
  QORPolyPolygonVertex3DPositionLayer& _layer;
};
