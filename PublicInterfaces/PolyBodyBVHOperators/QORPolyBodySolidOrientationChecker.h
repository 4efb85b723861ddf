#pragma once

#include "QORPolyBody.h"
#include "QORTolerance.h"

/// Tells whether the triangles of a closed body are turned outwards.
class QOR_EXPORT QORPolyBodySolidOrientationChecker {
 public:
  explicit QORPolyBodySolidOrientationChecker(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _resolution(tolerance.GetResolution()) {}

  /// Returns S_OK if they are, S_FALSE if they are turned inwards or enclose no volume worth the name, and
  /// E_FAIL if the volume is no number, or just at that limit. The number is not read.
  HRESULT Run(const QORPolyBody& body, int = 0) const;

 private:
  double _resolution;
};
