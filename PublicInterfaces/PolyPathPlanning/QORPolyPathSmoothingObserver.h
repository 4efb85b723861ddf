#pragma once

#include "QORPolyPPPath.h"

/// Follows the smoothing of a path.
class QOR_EXPORT QORPolyPathSmoothingObserver : public QORPolyRefCounted {
 public:
  /// Stands in place of a percentage when `RunSmoothing` ends.
  static constexpr unsigned RunEnded = ~0u;

  virtual void OnCurInputs(const QORPolyPPPath& path) = 0;
  /// Is told how much is done, in percent. That never falls during a run.
  virtual void OnProgress(const QORPolyPPPath& path, unsigned percent) = 0;
};
