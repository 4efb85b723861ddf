/*
 * Chooses the snapping level if an environment variable is 1 or the configured level is high
 * enough, and the plain one otherwise.
 */
#include "QORPolyDeviationUtils.h"

#include "QORGetEnv.h"
#include "QORSoftwareConfiguration.h"

QORPolyDeviationUtils::Level QORPolyDeviationUtils::GetDeviationLevel(
    const QORSoftwareConfiguration* configuration) {
  const bool isSnapping = QORGetEnvInteger("QORPolyDeviationUtils_Level") == 1 ||
                          GetZULLevel(configuration, "GetDeviationLevel") >=
                              QORZULVersionLevel_PolyDeviation_TolerantBoundarySnap;
  return isSnapping ? TolerantBoundarySnap : Plain;
}
