/*
 * Decides whether a robot position brings a frame of the tool body onto the target, and finds such
 * a position by inverse kinematics. Both methods need a robot and a tool body and come back
 * empty-handed without them. A frame index of -1 means a default axis system instead of an
 * attached frame, and with _positionOnly just the origin has to match.
 */
#include "QORPolyPPTargetDefinitionRobotTool.h"

#include "QORPolyPPReport.h"
#include "QORPolyPPRobotServices.h"
#include "QORPolyPathPlanningSolver.h"
#include "QORTolerance.h"

bool QORPolyPPTargetDefinitionRobotTool::IsValidTarget(const QORPolyPPPosition&,
                                                       const QORPolyPPPosition& candidate,
                                                       QORPolyPPConfigurationChecker*) {
  if (!_robot || !_toolBody) return false;
  constexpr const char* Error = "[Error] QORPolyPPTargetDefinitionRobotTool::IsValidTarget ";
  const std::vector<QORMathAxis>& frames = _toolBody->GetAttachedFrames();
  // With two attached frames the indices -1, 0 and 1 pass, while 2 is reported and refused.
  if (_frameIndex < -1 || _frameIndex >= std::ssize(frames)) {
    QORPolyPPReport::Write(Error, "iToolFrameIndex=", _frameIndex, " is not valid (only ", frames.size(),
                           " Frame are attached)\n");
    return false;
  }
  const int id = _toolBody->GetBodyId();
  if (!_robot->GetPartIdToIndexTransfo().contains(id)) {
    QORPolyPPReport::Write(Error, "_ToolPart{id=", id, "} is not found in the robot model\n");
    return false;
  }
  // ComputePartTransfo gives an empty list when the values do not fit the robot; GetTranfoOfPart
  // then finds no placement, so that case ends at the next test.
  const auto placement = _robot->GetTranfoOfPart(id, _robot->ComputePartTransfo(candidate.toVector()));
  if (!placement) return false;

  const QORMathAxis tool = _frameIndex < 0 ? QORMathAxis() : frames[_frameIndex];
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  // Written as a negated <= so that a distance that is not a number is refused too.
  if (!((*placement * tool.GetOrigin()).DistanceTo(_target.GetOrigin()) <= tolerance.GetResolution()))
    return false;
  const auto agrees = [&](const QORMathVector& own, const QORMathVector& wanted) {
    return (*placement * own).GetAngleTo(wanted) <= tolerance.GetAngularTolerance();
  };
  return _positionOnly || (agrees(tool.GetFirstDirection(), _target.GetFirstDirection()) &&
                           agrees(tool.GetSecondDirection(), _target.GetSecondDirection()) &&
                           agrees(tool.GetThirdDirection(), _target.GetThirdDirection()));
}

std::vector<QORPolyPPPositionPtr> QORPolyPPTargetDefinitionRobotTool::GetValidTargetFrom(
    const QORPolyPPPosition& from) {
  if (!_robot || !_toolBody) return {};
  const PPRobot::PPIKResult_st solution =
      _positionOnly ? _robot->ComputeDofByInverseKinematic(_target.GetOrigin(), *_toolBody, _frameIndex)
                    : _robot->ComputeDofByInverseKinematic(_target, *_toolBody, _frameIndex);
  const QORPolyPPPositionPtr position = QORPolyPPRobotServices::Convert(solution.values, from.GetSpace());
  if (!position) return {};
  // Without a solver there is no checker to ask, and the position is returned without this test.
  const bool isRefused = GetSolver() && GetSolver()->GetChecker().TestConfiguration(*position, false) >=
                                            QORPolyPPConfigurationChecker::Clash;
  if (isRefused) return {};
  return {position};
}
