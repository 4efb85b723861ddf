/*
 * Draws samples near a position that was set beforehand, until it has been used up; a mutex guards
 * position and count.
 */
#include "QORPolyPPManualExpander.h"

#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPReport.h"

void QORPolyPPManualExpander::SetPosition(QORPolyPPPositionPtr position) {
  std::lock_guard lock(_mutex);
  _position = std::move(position);
  _hasPosition = _position != nullptr;
  _uses = 0;
}

QORPolyPPPositionPtr QORPolyPPManualExpander::Get(const QORPolyPPCartesianProduct& space, double radius) {
  std::lock_guard lock(_mutex);
  if (!_position) return {};
  const auto sample = space.GetRandomPosition(*_position, 0.0, radius, &_iterator, 0.5);
  // Tested after the draw: with a _limit of 3 the fourth call can still return a sample and then
  // drops the position.
  if (++_uses > _limit) _position = nullptr, _hasPosition = false;
  if (!sample) return {};
  space.ClampToLimits(*sample);
  QORPolyPPReport::Write("QORPolyPPManualExpander::Get  nbRef=", sample->GetRefCount(), "\n");
  return sample;
}
