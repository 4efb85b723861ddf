#pragma once

#include "QORMathPlane.h"
#include "QORPolyBody.h"

class QORMathTransformation;
class QORPolyPolygon2D;
class QORPolyPolygonBarSurfaceLayer;
class QORPolyPolygonVertex3DPositionLayer;

/// Follows a planar section operator: what its runs over a whole body get and what they give.
class QOR_EXPORT QORPolyBodyPlanarSectionOperObserver {
 public:
  virtual ~QORPolyBodyPlanarSectionOperObserver() = default;
  /// The mode is that of the exact arithmetic.
  virtual void OnRunInputs(int mode, const QORPolyBody& body, const QORMathTransformation* transformation,
                           bool isSolid, double halfThickness, const QORMathPlane& plane) = 0;
  /// The objects are null when the plane cuts nothing and after a failure.
  virtual void OnRunOutputs(HRESULT result, const QORPolyPolygon2D* polygon,
                            const QORPolyPolygonVertex3DPositionLayer* positions,
                            const QORPolyPolygonBarSurfaceLayer* surfaces) = 0;
  virtual void OnConstructed() = 0;  ///< when it is set on an operator
  virtual void OnRunBegin() = 0;
  virtual void OnRunEnd() = 0;
  virtual void OnDestroyed() = 0;  ///< the operator goes
};
