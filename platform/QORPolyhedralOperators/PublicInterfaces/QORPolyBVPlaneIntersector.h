#pragma once

#include "QORMathPlane.h"
#include "QORMathTransformation.h"
#include "QORPolyBoundingVolume.h"

/// Tells whether a plane may cut what a bounding volume holds.
struct QOR_EXPORT QORPolyBVPlaneIntersector {
  /// False only when everything in the volume, placed by the transformation (null: as it is), keeps farther
  /// from the plane than the tolerance.
  static bool IsIntersecting(const QORPolyBoundingVolume& volume, const QORMathPlane& plane, double tolerance,
                             const QORMathTransformation* transformation);
};
