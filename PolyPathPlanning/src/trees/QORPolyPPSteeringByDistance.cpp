/*
 * Shortens a far sample to the maximum distance from the node: with 2 allowed and 8 measured, it
 * moves to a quarter of the way.
 */
#include "QORPolyPPSteeringByDistance.h"

#include "QORPolyPPCartesianProduct.h"

bool QORPolyPPSteeringByDistance::Steer(const QORPolyPPRRTNode& node, QORPolyPPPosition& sample) {
  const QORPolyPPPosition& from = *node.GetConfiguration();
  const QORPolyPPCartesianProduct& space = from.GetSpace();
  const double distance = space.Distance(from, sample, true);
  if (distance > _maximum) sample = *space.Interpolate(from, sample, _maximum / distance);
  return true;
}
