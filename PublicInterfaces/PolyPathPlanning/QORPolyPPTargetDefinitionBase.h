#pragma once

#include "QORPolyPPConfigurationChecker.h"

/// Says what counts as reaching the target.
class QOR_EXPORT QORPolyPPTargetDefinitionBase : public QORPolyRefCounted {
 public:
  /// Whether a configuration that was reached from another one is good enough.
  virtual bool IsValidTarget(const QORPolyPPPosition& from, const QORPolyPPPositionPtr& candidate,
                             QORPolyPPConfigurationChecker* checker) const = 0;
  /// The configurations to aim at, the best first.
  virtual std::vector<QORPolyPPPositionPtr> GetValidTargetFrom(const QORPolyPPPosition& from) const = 0;
};
