#pragma once

#include "QORPolyPPTargetDefinitionBase.h"

/// Everything within a distance of a configuration.
class QOR_EXPORT QORPolyPPTargetDefinitionDistance : public QORPolyPPTargetDefinitionBase {
 public:
  QORPolyPPTargetDefinitionDistance(QORPolyPPPositionPtr target, double distance)
      : _target(std::move(target)), _distance(distance) {}
  /// Asks for a free way on to the configuration as well.
  void SetValidLastSegment(bool valid) { _validLastSegment = valid; }
  bool GetValidLastSegment() const { return _validLastSegment; }
  bool IsValidTarget(const QORPolyPPPosition& from, const QORPolyPPPosition& candidate,
                     QORPolyPPConfigurationChecker* checker) override;
  std::vector<QORPolyPPPositionPtr> GetValidTargetFrom(const QORPolyPPPosition&) override {
    return {_target};
  }

 private:
  QORPolyPPPositionPtr _target;
  double _distance;
  bool _validLastSegment = false;
};
