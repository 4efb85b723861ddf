#pragma once

#include "QORPolyPPRRTNode.h"

/// Decides where an extension from a node towards a sample aims. The base leaves the sample as it is.
class QOR_EXPORT QORPolyPPSteeringOperator : public QORPolyRefCounted {
 public:
  /// May move the sample.
  virtual void Steer(const QORPolyPPRRTNode& /*node*/, QORPolyPPPosition& /*sample*/) const {}
};

/// Goes at most a given distance.
class QOR_EXPORT QORPolyPPSteeringByDistance : public QORPolyPPSteeringOperator {
 public:
  explicit QORPolyPPSteeringByDistance(double maximum) : _maximum(maximum) {}
  void Steer(const QORPolyPPRRTNode& node, QORPolyPPPosition& sample) const override;

 private:
  double _maximum;
};
