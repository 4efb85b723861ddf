#pragma once

#include <set>

#include "JUVSysJSONValue.h"
#include "PPRobot.h"
#include "QORMathBox.h"
#include "QORPolyPPCartesianProduct.h"

class QORPolyBoundingVolume;

/// What one may want to do with robots and their joint values.
namespace QORPolyPPRobotServices {

/// Returns how a joint value moves the child: about or along the first direction.
QOR_EXPORT QORMathTransformation GetTransfoFromDof(PPRobotJointModel::DofMovement movement, double value);

/// Returns the configuration with these values, or null if their number is not the dimension.
QOR_EXPORT QORPolyPPPositionPtr Convert(const std::vector<double>& values,
                                        const QORPolyPPCartesianProduct& space);
QOR_EXPORT std::vector<double> Convert(const QORPolyPPPosition& position);

/// Returns the box around the volume. An empty box along the axes counts as the origin.
QOR_EXPORT QORMathBox GetBox(const QORPolyBoundingVolume& volume);
/// Returns points at the outside of the volume. These are the corners of a box, however it lies, and the six
/// ends of a sphere along the axes, which do not enclose it. For other volumes they are the corners of the
/// box around them.
QOR_EXPORT std::vector<QORMathPoint> GetSamplingOfBoundingVolume(const QORPolyBoundingVolume& volume);
/// Returns the largest squared distance that any of the points moves from one placement to another.
QOR_EXPORT double GetMaxMovementSquare(const std::vector<QORMathPoint>& points,
                                       const QORMathTransformation& a, const QORMathTransformation& b);
/// Returns the way from the frame of the joint that carries a body, as the body knows it, to another frame of
/// the body. The root has the standard frame.
QOR_EXPORT QORMathTransformation GetRelativeTransfoFromParentJoint(const PPRobotPlannerModel& model,
                                                                   const PPRobotNodeModel& node,
                                                                   const QORMathAxis& frame);

using JointSet = std::set<zul::SharedPtr<PPRobotJointModel>>;
using JointMap = std::map<zul::SharedPtr<PPRobotJointModel>, zul::SharedPtr<PPRobotJointModel>>;
/// Returns the same robot hanging from another body, or null if the model has no such body. All bodies and
/// joints are new, without the names of frames. The new joints between the two roots are added to `reversed`:
/// with the negative value they place the bodies as the old ones did. The maps get every pair of old and new
/// joint.
QOR_EXPORT zul::SharedPtr<PPRobotNodeModel> ChangeRoot(const PPRobotPlannerModel& model, int newRootId,
                                                       JointSet& reversed, JointMap& oldToNew,
                                                       JointMap& newToOld);

// These write robots as JSON and read them. For a document that is not sound the answer is false, with a
// message; a joint and a model then stay as they were, while a body keeps all that could be read. Members
// that may be missing leave the present value, and so do frames and joint values that cannot be read, with a
// warning.

/// The largest number of joints that may follow each other in a document. What hangs deeper is neither
/// written nor read.
inline constexpr int LongestJsonChain = 300;

/// A joint has the members "FrameInParent", "FrameInChild", "Movement" ("Rigid", "Rotation", "Translation"),
/// "DofLimits" and the child "Node".
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotJointModel& joint);
/// A body has the member "Body" with "id" and the attached frames "Markers", and the member "Joints". The
/// joints that are read are added to those that it has.
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotNodeModel& node);
/// A model has the root "Node", "RootPosition" and "JointDofState".
QOR_EXPORT bool FromJson(const JUVSysJSONValue& document, PPRobotPlannerModel& model);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotJointModel& joint);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotNodeModel& node);
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobotPlannerModel& model);
/// Returns a planning problem to be completed by hand. It has the model as "RobotPlanner" with "Precision",
/// "DistanceScale" and a "JointDofTarget" of zeros, an empty "scene", and the trees as "Movable", named
/// `name`.move.
QOR_EXPORT JUVSysJSONValue ToJson(const PPRobot& robot, const std::string& name);
/// Returns the trees as the optional library QORPolyhedralVisuOperators writes them, and null without it.
QOR_EXPORT JUVSysJSONValue ToJson(const QORBVHTreeSet& trees, const std::string& name);
QOR_EXPORT JUVSysJSONValue ToJson(const QORMathAxis& frame);
QOR_EXPORT JUVSysJSONValue ToJson(const QORMathTransformation& transformation);

}  // namespace QORPolyPPRobotServices
