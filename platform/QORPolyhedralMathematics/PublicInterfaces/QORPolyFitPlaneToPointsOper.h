#pragma once

#include "QORExport.h"
#include "QORMathPlane.h"
#include "QORResult.h"

class QOR_EXPORT QORPolyFitPlaneToPointsOper {
 public:
  /// Gives the plane of least squares through the mean of the points, with its first direction where they
  /// spread most. Its normal may point to either side. Fails without points, and where one is not finite.
  static HRESULT Fit(const QORMathPoint* points, int count, QORMathPlane& plane);
};
