#pragma once

#include "JUVSysJSONValue.h"
#include "PPRobot.h"
#include "QORMathBox.h"
#include "QORPolyPPCartesianProduct.h"

class QORPolyBoundingVolume;

/// What one may want to do with robots and their joint values.
namespace QORPolyPPRobotServices {

/// How a joint value moves the child: about or along the first direction.
QOR_EXPORT QORMathTransformation GetTransfoFromDof(PPRobotJointModel::DofMovement movement, double value);

/// Null when the number of values is not the dimension.
QOR_EXPORT QORPolyPPPositionPtr Convert(const std::vector<double>& values,
                                        const QORPolyPPCartesianProduct& space);
QOR_EXPORT std::vector<double> Convert(const QORPolyPPPosition& position);

/// The box around the volume.
QOR_EXPORT QORMathBox GetBox(const QORPolyBoundingVolume& volume);
/// Points that enclose the volume: the corners of that box.
QOR_EXPORT std::vector<QORMathPoint> GetSamplingOfBoundingVolume(const QORPolyBoundingVolume& volume);
/// The largest squared distance that any of the points moves from one placement to another.
QOR_EXPORT double GetMaxMovementSquare(const std::vector<QORMathPoint>& points,
                                       const QORMathTransformation& a, const QORMathTransformation& b);
/// From the frame of the joint that carries a body, as the body knows it, to another frame of the body. The
/// root has the standard frame.
QOR_EXPORT QORMathTransformation GetRelativeTransfoFromParentJoint(const PPRobotPlannerModel& model,
                                                                   int bodyId, const QORMathAxis& frame);

/// The same robot hanging from another body.
struct ChangedRoot {
  struct Joint {
    zul::SharedPtr<PPRobotJointModel> before, after;
    bool reversed;  ///< the value that places the bodies alike is the negative one
  };
  zul::SharedPtr<PPRobotNodeModel> root;  ///< null when the model has no such body
  std::vector<Joint> joints;              ///< in the order of the numbers before
};
/// Makes all bodies and joints anew; the model stays as it is.
QOR_EXPORT ChangedRoot ChangeRoot(const PPRobotPlannerModel& model, int newRootId);

// Robots as JSON. For a document that is not sound the answer is false, with a message, and what it was meant
// for stays as it was. Members that may be missing leave the default.

/// "FrameInParent", "FrameInChild", "Movement" ("Rigid", "Rotation", "Translation"), "DofLimits" and the
/// child "Node".
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotJointModel& joint);
/// "Body" with "id" and the attached frames "Markers", and "Joints".
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotNodeModel& node);
/// The root "Node", "RootPosition" and "JointDofState".
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotPlannerModel& model);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotJointModel& joint);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotNodeModel& node);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotPlannerModel& model);
/// A planning problem to be completed by hand: the model as "RobotPlanner" with "Precision", "DistanceScale"
/// and a "JointDofTarget" of zeros, an empty "scene", and "Movable", where the geometry would go.
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobot& robot);

}  // namespace QORPolyPPRobotServices
