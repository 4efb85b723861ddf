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

/// One configuration and no other.
class QOR_EXPORT QORPolyPPTargetDefinitionStrict : public QORPolyPPTargetDefinitionBase {
 public:
  explicit QORPolyPPTargetDefinitionStrict(QORPolyPPPositionPtr target) : _target(std::move(target)) {}
  bool IsValidTarget(const QORPolyPPPosition& from, const QORPolyPPPositionPtr& candidate,
                     QORPolyPPConfigurationChecker* checker) const override;
  std::vector<QORPolyPPPositionPtr> GetValidTargetFrom(const QORPolyPPPosition&) const override {
    return {_target};
  }

 private:
  QORPolyPPPositionPtr _target;
};

/// Everything within a distance of a configuration.
class QOR_EXPORT QORPolyPPTargetDefinitionDistance : public QORPolyPPTargetDefinitionBase {
 public:
  QORPolyPPTargetDefinitionDistance(QORPolyPPPositionPtr target, double distance)
      : _target(std::move(target)), _distance(distance) {}
  /// Asks for a free way on to the configuration as well.
  void SetValidLastSegment(bool valid) { _validLastSegment = valid; }
  bool GetValidLastSegment() const { return _validLastSegment; }
  bool IsValidTarget(const QORPolyPPPosition& from, const QORPolyPPPositionPtr& candidate,
                     QORPolyPPConfigurationChecker* checker) const override;
  std::vector<QORPolyPPPositionPtr> GetValidTargetFrom(const QORPolyPPPosition&) const override {
    return {_target};
  }

 private:
  QORPolyPPPositionPtr _target;
  double _distance;
  bool _validLastSegment = false;
};
