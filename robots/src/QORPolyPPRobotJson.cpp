#include "QORMathJSON.h"
#include "QORMathStreamJSONServices.h"
#include "QORPolyPPRobotServices.h"
#include "QORZULOutput.h"

namespace {

constexpr const char* Movements[] = {"Rigid", "Rotation", "Translation"};

bool Refuse(const std::string& reason) {
  QORZULOutput::GetOut() << "[Error] " + reason + "\n";
  return false;
}

template <class T>
bool Get(const JUVSysJSONValue& document, const char* key, T& target) {
  return QORMathStreamJSONServices::Default().CheckAndGet(document, key, target);
}

/// A frame without volume is none: nothing can be placed by it.
bool Read(const JUVSysJSONValue& document, QORMathAxis& frame) {
  QORMathVector values[4];
  const char* keys[] = {"Origin", "First", "Second", "Third"};
  for (int i = 0; i < 4; ++i) {
    std::vector<double> numbers(3);
    if (!Get(document, keys[i], numbers)) return false;
    values[i] = {numbers[0], numbers[1], numbers[2]};
  }
  const QORMathAxis read({values[0].x, values[0].y, values[0].z}, values[1], values[2], values[3]);
  if (FAILED(QORMathTransformation().SetFromAxisToOIJK(read))) return false;
  frame = read;
  return true;
}

/// True as well when there is no such member.
bool ReadFrame(const JUVSysJSONValue& document, const char* key, QORMathAxis& frame) {
  JUVSysJSONValue member;
  return !document.GetMember(key, member) || Read(member, frame);
}

JUVSysJSONObject Describe(const PPRobotPlannerModel& model) {
  JUVSysJSONArray state;
  for (const double value : model.GetJointDofState()) state.Push(value);
  JUVSysJSONObject object;
  if (model.GetRoot()) object.Push({"Node", QORPolyPPRobotServices::ToJson(*model.GetRoot())});
  object.Push({"RootPosition", QORMathJSON::json(model.GetRootPosition())});
  object.Push({"JointDofState", std::move(state)});
  return object;
}

}  // namespace

bool QORPolyPPRobotServices::FromJson(const JUVSysJSONValue& document, PPRobotJointModel& joint) {
  QORMathAxis inParent = joint.GetFrameInParent(), inChild = joint.GetFrameInChild();
  if (!ReadFrame(document, "FrameInParent", inParent) || !ReadFrame(document, "FrameInChild", inChild))
    return Refuse("A frame of a joint needs \"Origin\", \"First\", \"Second\" and \"Third\", and a volume");
  std::vector<double> limits;
  if (Get(document, "DofLimits", limits)) {
    if (limits.size() != 2) return Refuse("DofLimits must be an array of 2 value");
    if (!(limits[0] <= limits[1])) return Refuse("DofLimits must not be turned around");
  }
  JUVSysJSONValue child;
  if (!Get(document, "Node", child)) return Refuse("A joint needs a \"Node\"");
  const auto node = zul::MakeShared<PPRobotNodeModel>();
  if (!FromJson(child, *node)) return false;

  joint.SetFrameInParent(inParent);
  joint.SetFrameInChild(inChild);
  if (!limits.empty()) joint.SetDofLimits(limits[0], limits[1]);
  QORUnicodeString movement;
  Get(document, "Movement", movement);
  for (int i = 0; i < 3; ++i)
    if (movement == Movements[i]) joint.SetMovement(static_cast<PPRobotJointModel::DofMovement>(i));
  joint.SetChildBody(node);
  return true;
}

bool QORPolyPPRobotServices::FromJson(const JUVSysJSONValue& document, PPRobotNodeModel& node) {
  JUVSysJSONValue body;
  int id;
  if (!Get(document, "Body", body) || !Get(body, "id", id))
    return Refuse("A node needs a \"Body\" with an \"id\"");
  std::vector<JUVSysJSONValue> markers, jointDocuments;
  std::vector<QORMathAxis> frames = node.GetAttachedFrames();
  if (Get(body, "Markers", markers)) {
    frames.resize(markers.size());
    for (size_t i = 0; i < markers.size(); ++i)
      if (!Read(markers[i], frames[i]))
        return Refuse("A marker of body " + std::to_string(id) + " is no frame");
  }
  std::vector<zul::SharedPtr<PPRobotJointModel>> joints = node.GetJoints();
  Get(document, "Joints", jointDocuments);
  for (const JUVSysJSONValue& jointDocument : jointDocuments) {
    joints.push_back(zul::MakeShared<PPRobotJointModel>());
    if (!FromJson(jointDocument, *joints.back())) return false;
  }
  node.SetBodyId(id);
  node.SetAttachedFrames(std::move(frames));
  node.SetJoints(std::move(joints));
  return true;
}

bool QORPolyPPRobotServices::FromJson(const JUVSysJSONValue& document, PPRobotPlannerModel& model) {
  JUVSysJSONValue rootDocument;
  if (!Get(document, "Node", rootDocument)) return Refuse("A robot needs a \"Node\"");
  QORMathAxis position = model.GetRootPosition();
  if (!ReadFrame(document, "RootPosition", position))
    return Refuse("The \"RootPosition\" of a robot is no frame");
  const auto root = zul::MakeShared<PPRobotNodeModel>();
  if (!FromJson(rootDocument, *root)) return false;
  std::vector<double> state;
  if (Get(document, "JointDofState", state)) model.SetJointDofState(std::move(state));
  model.SetRootPosition(position);
  model.SetRoot(root);
  return true;
}

JUVSysJSONValue QORPolyPPRobotServices::ToJson(const PPRobotJointModel& joint) {
  double low, high;
  joint.GetDofLimits(low, high);
  JUVSysJSONArray limits;
  limits.Push(low), limits.Push(high);
  JUVSysJSONObject object;
  object.Push({"FrameInParent", QORMathJSON::json(joint.GetFrameInParent())});
  object.Push({"FrameInChild", QORMathJSON::json(joint.GetFrameInChild())});
  object.Push({"Movement", Movements[joint.GetMovement()]});
  object.Push({"DofLimits", limits});
  if (joint.GetChildBody()) object.Push({"Node", ToJson(*joint.GetChildBody())});
  return object;
}

JUVSysJSONValue QORPolyPPRobotServices::ToJson(const PPRobotNodeModel& node) {
  JUVSysJSONArray markers, joints;
  for (const QORMathAxis& frame : node.GetAttachedFrames()) markers.Push(QORMathJSON::json(frame));
  for (const auto& joint : node.GetJoints()) joints.Push(ToJson(*joint));
  JUVSysJSONObject body, object;
  body.Push({"id", node.GetBodyId()});
  body.Push({"Markers", std::move(markers)});
  object.Push({"Body", std::move(body)});
  object.Push({"Joints", std::move(joints)});
  return object;
}

JUVSysJSONValue QORPolyPPRobotServices::ToJson(const PPRobotPlannerModel& model) { return Describe(model); }

JUVSysJSONValue QORPolyPPRobotServices::ToJson(const PPRobot& robot) {
  JUVSysJSONArray target;
  for (int dof = 0; dof < robot.GetNbDof(); ++dof) target.Push(0.0);
  JUVSysJSONObject planner = robot.GetRobotModel() ? Describe(*robot.GetRobotModel()) : JUVSysJSONObject();
  planner.Push({"Precision", 0.1});
  planner.Push({"DistanceScale", 1000});
  planner.Push({"JointDofTarget", std::move(target)});
  JUVSysJSONObject object;
  object.Push({"Movable", JUVSysJSONValue()});
  object.Push({"scene", JUVSysJSONArray()});
  object.Push({"RobotPlanner", std::move(planner)});
  return object;
}
