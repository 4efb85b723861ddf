#pragma once

#include "QORPolyBody.h"
#include "QORTolerance.h"

/// Tells whether the triangles of a closed body are turned outwards.
class QOR_EXPORT QORPolyBodySolidOrientationChecker {
 public:
  explicit QORPolyBodySolidOrientationChecker(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _resolution(tolerance.GetResolution()) {}

  /// S_OK when they are. S_FALSE when they are turned inwards or enclose no volume worth the name. E_FAIL
  /// when the volume is no number, or just at that limit.
  HRESULT Run(const QORPolyBody& body) const;

 private:
  double _resolution;
};
