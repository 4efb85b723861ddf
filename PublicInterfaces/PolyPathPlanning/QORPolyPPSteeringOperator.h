#pragma once

#include "QORPolyPPRRTNode.h"

/// Decides where an extension from a node towards a sample aims. The base leaves the sample as it is.
/// All threads of a run ask the same operator at once.
class QOR_EXPORT QORPolyPPSteeringOperator : public QORPolyRefCounted {
 public:
  /// Moves the sample, if the operator wants to. The solver goes on whatever the answer; the operators of the
  /// library return true.
  virtual bool Steer(const QORPolyPPRRTNode& /*node*/, QORPolyPPPosition& /*sample*/) { return true; }
};
