/*
 * Offers planners one fixed configuration to aim at, wherever they come from.
 */
#pragma once

#include "QORPolyPPTargetDefinitionBase.h"

/// One configuration and no other.
class QOR_EXPORT QORPolyPPTargetDefinitionStrict : public QORPolyPPTargetDefinitionBase {
 public:
  explicit QORPolyPPTargetDefinitionStrict(QORPolyPPPositionPtr target) : _target(std::move(target)) {}
  bool IsValidTarget(const QORPolyPPPosition& from, const QORPolyPPPosition& candidate,
                     QORPolyPPConfigurationChecker* checker) override;
  std::vector<QORPolyPPPositionPtr> GetValidTargetFrom(const QORPolyPPPosition&) override {
    // The list shares the target rather than copying it, and has one entry even if that is null.
    return {_target};
  }

 private:
  QORPolyPPPositionPtr _target;
};
