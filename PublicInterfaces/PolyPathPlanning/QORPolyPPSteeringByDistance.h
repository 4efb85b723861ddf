/*
 * Caps the length of an extension through the base's Steer hook, with the limit given once at
 * construction.
 */
#pragma once

#include "QORPolyPPSteeringOperator.h"

/// Goes at most a given distance.
class QOR_EXPORT QORPolyPPSteeringByDistance : public QORPolyPPSteeringOperator {
 public:
  explicit QORPolyPPSteeringByDistance(double maximum) : _maximum(maximum) {}
  bool Steer(const QORPolyPPRRTNode& node, QORPolyPPPosition& sample) override;

 private:
  double _maximum;
};
