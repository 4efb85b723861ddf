#pragma once

#include "PPRobot.h"
#include "QORPolyPPTargetDefinitionBase.h"

/// The target of bringing a frame of one of a robot's bodies onto a frame of the world, within the default
/// resolution and angular tolerance. The robot has to know its inverse kinematics.
class QOR_EXPORT QORPolyPPTargetDefinitionRobotTool : public QORPolyPPTargetDefinitionBase {
 public:
  /// The index is that of a frame attached to the body, or -1 for its own frame.
  QORPolyPPTargetDefinitionRobotTool(const QORMathAxis& target, zul::SharedPtr<PPRobot> robot,
                                     zul::SharedPtr<PPRobotNodeModel> toolBody, int toolFrameIndex)
      : _target(target),
        _robot(std::move(robot)),
        _toolBody(std::move(toolBody)),
        _frameIndex(toolFrameIndex) {}

  /// Asks only that the origins meet.
  void SetModePositionOnly(bool positionOnly) { _positionOnly = positionOnly; }
  bool GetModePositionOnly() const { return _positionOnly; }

  bool IsValidTarget(const QORPolyPPPosition& from, const QORPolyPPPosition& candidate,
                     QORPolyPPConfigurationChecker*) override;
  /// Returns what the inverse kinematics gives. That is nothing if it has no values, or if the solver that
  /// works towards this target finds that the robot clashes there.
  std::vector<QORPolyPPPositionPtr> GetValidTargetFrom(const QORPolyPPPosition& from) override;

 private:
  QORMathAxis _target;
  zul::SharedPtr<PPRobot> _robot;
  zul::SharedPtr<PPRobotNodeModel> _toolBody;
  int _frameIndex;
  bool _positionOnly = false;
};
