#pragma once

#include "QORExport.h"

class QORSoftwareConfiguration;

/// How deviations behave.
struct QOR_EXPORT QORPolyDeviationUtils {
  enum Level {
    Plain = 0,
    /// Projections within 10,000 length epsilons of an edge or a corner of their triangle are put there.
    TolerantBoundarySnap = 1
  };
  /// Returns the level of a configuration, or that of the environment variable QORPolyDeviationUtils_Level
  /// when that is 1.
  static Level GetDeviationLevel(const QORSoftwareConfiguration* configuration);
};
