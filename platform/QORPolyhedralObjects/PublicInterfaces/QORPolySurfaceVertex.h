#pragma once

#include "PolyBodyInternals.h"
#include "QORIPolySurface.h"
#include "QORPolyAttachedPoint.h"

/// The point of a body vertex on a face: a vertex of its surface.
class QOR_EXPORT QORPolySurfaceVertex final : public QORPolyAttachedPoint {
 public:
  /// With one reference for the caller; null without a surface.
  static QORPolySurfaceVertex* New(QORIPolySurface* surface, int vertex);
  /// The point as a surface vertex, or null; also for null.
  static QORPolySurfaceVertex* Cast(QORIPolyPoint* point) {
    return dynamic_cast<QORPolySurfaceVertex*>(point);
  }

  QORIPolySurface* GetSurface() const { return _surface.get(); }  ///< no reference added
  int GetSurfaceVertex() const { return _vertex; }

 protected:
  HRESULT ReadPosition(QORMathPoint& position) const override;

 private:
  friend class Poly::Bodies::BodySurgery;

  zul::SharedPtr<QORIPolySurface> _surface;
  int _vertex = 0;
};
