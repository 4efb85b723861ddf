#pragma once

#include "QORPolyPPPath.h"

/// Follows the smoothing of a path.
class QOR_EXPORT QORPolyPathSmoothingObserver : public QORPolyRefCounted {
 public:
  virtual void OnCurInputs(const QORPolyPPPath& path) = 0;
  /// Percent done, 100 at the end.
  virtual void OnProgress(const QORPolyPPPath& path, unsigned percent) = 0;
};
