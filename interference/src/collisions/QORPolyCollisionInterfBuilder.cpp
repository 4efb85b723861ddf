/*
 * Makes the record for two colliding bodies; an inclusion is only marked as such, any other
 * collision gets contact points from the collector.
 */
#include "QORPolyCollisionInterfBuilder.h"

std::unique_ptr<QORIPolyInterference> QORPolyCollisionInterfBuilder::MakeRecord(bool isInclusion) {
  auto record = NewRecord<QORPolyCollisionInterf>();
  record->SetIsInclusionCollision(isInclusion);
  if (isInclusion) return record;

  // Only separate directions need vertex normals. With one direction, fewer than two segments give
  // no record at all.
  QORPolyCollisionContactData first(_surfaces[0], true, !_crossing.oneDirection);
  QORPolyCollisionContactData second(_surfaces[1], false, !_crossing.oneDirection);
  if (!_crossing.oneDirection)
    _collector.ComputeSeparatePoints(first, second, *record);
  else if (!_collector.ComputePointsAlongOneDirection(first, second, *record))
    return nullptr;
  if (record->NumberOfWarningPoints() > 0)
    AddWarning(QORPolyInterferenceWarning::Unstable, QORPolyInterferenceWarning::Unstable);
  return record;
}
