#pragma once

#include "QORMathPoint.h"
#include "QORResult.h"
#include "QORTolerance.h"

class QORBVHTree;
class QORIPolyBodyRayFaceIntersectionIterator;
class QORMathTransformation;
class QORPolyBody;

/// Tells whether a point lies inside a closed body. A ray from there crosses the surface an odd number of
/// times; one that runs through an edge or along a face is replaced by the next one. Where solids of the body
/// overlap, a place is inside, too, provided that their normals point out.
///
/// Questions give S_OK inside and on the surface, S_FALSE outside. The surface is as thick as the numeric
/// epsilon, or as the rounding of the point's coordinates where that is more. One ray is enough for a closed
/// body; of several the majority decides, and where they are even, one more. The position places the body,
/// null leaves it where it is.
class QOR_EXPORT QORPolyBodyInclusion {
 public:
  explicit QORPolyBodyInclusion(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _tolerance(tolerance.GetNumericEpsilon()) {}

  /// Looks at all triangles. Nothing is inside a null body: S_FALSE.
  HRESULT IsPointInsidePolyBody(const QORMathPoint& point, const QORPolyBody* body,
                                const QORMathTransformation* position = nullptr, int nbRays = 1) const;
  /// Looks only at triangles on the way: for many points, also from several threads at once. The tree is that
  /// of the body.
  HRESULT IsPointInsidePolyBody(const QORMathPoint& point, const QORBVHTree& tree,
                                const QORMathTransformation* position = nullptr, int nbRays = 1) const;

  /// Supplies the faces and the directions for questions about bodies, which then may be null. Not owned.
  void SetFaceIterator(QORIPolyBodyRayFaceIntersectionIterator* iterator) { _iterator = iterator; }

 private:
  QORIPolyBodyRayFaceIntersectionIterator* _iterator = nullptr;
  double _tolerance;
};
