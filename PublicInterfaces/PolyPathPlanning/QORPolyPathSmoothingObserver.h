#pragma once

#include "QORPolyPPPath.h"

/// Follows the smoothing of a path.
class QOR_EXPORT QORPolyPathSmoothingObserver : public QORPolyRefCounted {
 public:
  /// In place of a percentage, when `RunSmoothing` ends.
  static constexpr unsigned RunEnded = ~0u;

  virtual void OnCurInputs(const QORPolyPPPath& path) = 0;
  /// Percent done; it never falls during a run.
  virtual void OnProgress(const QORPolyPPPath& path, unsigned percent) = 0;
};
