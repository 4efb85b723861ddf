#pragma once

#include "QORPolyBodyGeoCheckerObserver.h"

/// Finds faces whose vertex normals point away from their triangles, as after a reflection that forgot them.
struct QOR_EXPORT QORPolyBodySurfaceNormalsChecker {
  /// Returns S_FALSE if there are such faces. They go to the observers and to the body's geometric diagnosis.
  static HRESULT Check(const QORPolyBody& body, const QORPolyBodyGeoCheckerObserver::List& observers);
  /// The same for one observer, or none.
  static HRESULT Check(const QORPolyBody& body, QORPolyBodyGeoCheckerObserver* observer = nullptr) {
    QORPolyBodyGeoCheckerObserver::List observers;
    observers.Register(observer);
    return Check(body, observers);
  }
};
