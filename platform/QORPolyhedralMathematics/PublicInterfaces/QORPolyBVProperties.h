#pragma once

#include "QORMathBox.h"
#include "QORPolyBoundingVolume.h"

/// Measures of one volume of any kind.
struct QOR_EXPORT QORPolyBVProperties {
  /// 0 for a flat or empty one, infinite for an endless one.
  static double GetVolume(const QORPolyBoundingVolume&);
  static QORMathPoint GetCenter(const QORPolyBoundingVolume&);
  /// A sphere of this radius about the centre encloses the volume.
  static double GetRadius(const QORPolyBoundingVolume&);
  static QORMathBox GetEnclosingBox(const QORPolyBoundingVolume&);
};
