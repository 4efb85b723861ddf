/*
 * Hands out random samples around a position that is set from outside. SetPosition allows Uses
 * draws; the last one drops the position, after which Get returns null until the next SetPosition.
 */
#include "QORPolyPPManualExpander.h"

#include "QORPolyPPCartesianProduct.h"

void QORPolyPPManualExpander::SetPosition(QORPolyPPPositionPtr position) {
  std::lock_guard lock(_mutex);
  _position = std::move(position);
  _usesLeft = Uses;
}

QORPolyPPPositionPtr QORPolyPPManualExpander::Get(const QORPolyPPCartesianProduct& space, double radius) {
  std::lock_guard lock(_mutex);
  if (!_position) return {};
  const auto sample = space.GetRandomPosition(*_position, 0.0, radius, 0.5);
  if (--_usesLeft == 0) _position = nullptr;
  return sample;
}
