/*
 * Derives three radii from the checker's distance scale and the steering distance.
 */
#include "QORPolyPPGuidingPlanner.h"

#include <algorithm>

HRESULT QORPolyPPGuidingPlanner::GetPreferedRadius(double& smallest, double& largest, double& usual) const {
  const double byScale = 0.015 * GetChecker().GetDistanceScale(), bySteering = 0.5 * GetSteeringDistance();
  // Written as a negation so that NaN fails too.
  if (!(byScale > 0 && bySteering > 0)) return E_FAIL;
  smallest = std::min(byScale, bySteering), largest = std::max(byScale, bySteering);
  // Scale 1000 and steering distance 60 give 15, 30 and, capped from 37.5, 30.
  usual = std::min(2.5 * smallest, largest);
  return S_OK;
}
