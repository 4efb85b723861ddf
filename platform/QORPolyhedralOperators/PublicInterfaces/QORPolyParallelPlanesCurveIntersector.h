#pragma once

#include "QORIPolyCurve.h"
#include "QORMathTransformation.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonVertex3DPositionLayer.h"

/// Cuts one curve by a plane.
class QOR_EXPORT QORPolyParallelPlanesCurveIntersector {
 public:
  /// Both have to live as long as this object; the transformation may be null.
  QORPolyParallelPlanesCurveIntersector(const QORIPolyCurve& curve,
                                        const QORMathTransformation* transformation)
      : _curve(curve), _transformation(transformation) {}

  /// Adds a vertex for each point where the curve meets the plane and a bar for each of its bars that lies in
  /// it. 0: the plane meets nothing, 1: something was added.
  HRESULT Intersect(const QORMathPlane& plane, QORPolyPolygon2D& polygon,
                    QORPolyPolygonVertex3DPositionLayer& positions) const;

 private:
  const QORIPolyCurve& _curve;
  const QORMathTransformation* _transformation;
};
