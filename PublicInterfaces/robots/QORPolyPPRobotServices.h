#pragma once

#include <set>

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

/// The box around the volume; an empty box along the axes counts as the origin.
QOR_EXPORT QORMathBox GetBox(const QORPolyBoundingVolume& volume);
/// Points that enclose the volume: the corners of a box, however it lies, and else of the box around it.
QOR_EXPORT std::vector<QORMathPoint> GetSamplingOfBoundingVolume(const QORPolyBoundingVolume& volume);
/// The largest squared distance that any of the points moves from one placement to another.
QOR_EXPORT double GetMaxMovementSquare(const std::vector<QORMathPoint>& points,
                                       const QORMathTransformation& a, const QORMathTransformation& b);
/// From the frame of the joint that carries a body, as the body knows it, to another frame of the body. The
/// root has the standard frame.
QOR_EXPORT QORMathTransformation GetRelativeTransfoFromParentJoint(const PPRobotPlannerModel& model,
                                                                   const PPRobotNodeModel& node,
                                                                   const QORMathAxis& frame);

using JointSet = std::set<zul::SharedPtr<PPRobotJointModel>>;
using JointMap = std::map<zul::SharedPtr<PPRobotJointModel>, zul::SharedPtr<PPRobotJointModel>>;
/// The same robot hanging from another body; null when the model has no such body. All bodies and joints are
/// new, without the names of frames. The new joints between the two roots are added to `reversed`: with the
/// negative value they place the bodies as the old ones did. The maps get every pair of old and new joint.
QOR_EXPORT zul::SharedPtr<PPRobotNodeModel> ChangeRoot(const PPRobotPlannerModel& model, int newRootId,
                                                       JointSet& reversed, JointMap& oldToNew,
                                                       JointMap& newToOld);

// Robots as JSON. For a document that is not sound the answer is false, with a message; a joint and a model
// then stay as they were, while a body keeps all that could be read. Members that may be missing leave the
// present value, and so do frames and joint values that cannot be read, with a warning.

/// How many joints may follow each other in a document. What hangs deeper is neither written nor read.
inline constexpr int LongestJsonChain = 300;

/// "FrameInParent", "FrameInChild", "Movement" ("Rigid", "Rotation", "Translation"), "DofLimits" and the
/// child "Node".
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotJointModel& joint);
/// "Body" with "id" and the attached frames "Markers", and "Joints", which are added to those that it has.
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotNodeModel& node);
/// The root "Node", "RootPosition" and "JointDofState".
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotPlannerModel& model);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotJointModel& joint);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotNodeModel& node);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotPlannerModel& model);
/// A planning problem to be completed by hand: the model as "RobotPlanner" with "Precision", "DistanceScale"
/// and a "JointDofTarget" of zeros, an empty "scene", and the trees as "Movable", named `name`.move.
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobot& robot, const std::string& name);
/// Written by the optional library QORPolyhedralVisuOperators; null without it.
QOR_EXPORT JUVSysJSONValue ToJson(const QORBVHTreeSet& trees, const std::string& name);
QOR_EXPORT JUVSysJSONValue ToJson(const QORMathAxis& frame);
QOR_EXPORT JUVSysJSONValue ToJson(const QORMathTransformation& transformation);

}  // namespace QORPolyPPRobotServices
