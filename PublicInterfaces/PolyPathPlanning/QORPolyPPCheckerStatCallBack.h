#pragma once

#include "QORPolyPPConfigurationChecker.h"

/// Is told of every configuration that the checkers of a run test, from all their threads.
class QOR_EXPORT QORPolyPPCheckerStatCallBack : public QORPolyRefCounted {
 public:
  using Collision = QORPolyPPConfigurationChecker::Collision;
  virtual void StartTestConfig(const QORPolyPPPosition& /*configuration*/, int /*threadIndex*/) {}
  /// Only the type of the collision is set.
  virtual void EndTestConfig(const Collision&, const QORPolyPPPosition& /*configuration*/,
                             int /*threadIndex*/) {}
  virtual void OnRejectConfig(const Collision&, const QORPolyPPPosition& configuration, int threadIndex) = 0;
};
