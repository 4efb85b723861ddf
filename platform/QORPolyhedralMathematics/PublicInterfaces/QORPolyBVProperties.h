#pragma once

#include "QORMathBox.h"
#include "QORPolyBoundingVolume.h"

/// Measures of one volume of any kind.
struct QOR_EXPORT QORPolyBVProperties {
  /// Tells which of two volumes is the larger: of a box its volume, of a cylinder that of the box around it.
  static double GetVolume(const QORPolyBoundingVolume&);
  static QORMathPoint GetCenter(const QORPolyBoundingVolume&);
  /// A sphere of this radius about the centre encloses the volume.
  static double GetRadius(const QORPolyBoundingVolume&);
  static QORMathBox GetEnclosingBox(const QORPolyBoundingVolume&);
};
