#pragma once

#include "QORExport.h"

class QORSoftwareConfiguration;

/// How deviations behave.
struct QOR_EXPORT QORPolyDeviationUtils {
  enum Level {
    Plain = 0,
    TolerantBoundarySnap = 1  ///< projections close to an edge or a corner of a triangle are put there
  };
  /// The level of a configuration, or of the environment variable QORPolyDeviationUtils_Level when that is 1.
  static Level GetDeviationLevel(const QORSoftwareConfiguration* configuration);
};
