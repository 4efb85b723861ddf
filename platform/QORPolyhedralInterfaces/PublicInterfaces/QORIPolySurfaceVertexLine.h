#pragma once

#include "QORIPolyCurve.h"
#include "QORIPolySurface.h"

/// A curve along the vertices of a surface: the border that an edge has in one of its faces.
class QOR_EXPORT QORIPolySurfaceVertexLine : public QORIPolyCurve {
 public:
  /// The curve as a line of surface vertices, or null; also for null.
  static QORIPolySurfaceVertexLine* Cast(QORIPolyCurve* curve) {
    return dynamic_cast<QORIPolySurfaceVertexLine*>(curve);
  }
  virtual QORIPolySurface* GetSurface() const = 0;
  /// The surface's vertex under a curve vertex, 0 when there is none.
  virtual int GetSurfaceVertex(int vertex) const = 0;
};
