/*
 * Reads robots from JSON and writes them back, with nodes and joints calling each other in turn
 * down the tree. Reading builds a child body apart and attaches it once it is complete; a required
 * member that is missing ends in a message and false, an optional one falls back to the present
 * value. Writing keeps track of the bodies on the current path. Both directions stop at
 * LongestJsonChain joints, which bounds the recursion.
 */
#include "QORGetFunctionAddress.h"
#include "QORMathJSON.h"
#include "QORMathStreamJSONServices.h"
#include "QORPolyPPRobotServices.h"
#include "QORZULOutput.h"

namespace QORPolyPPRobotServices {

namespace {

using Services = QORMathStreamJSONServices;

// The index is the numeric value of the DofMovement, in reading and in writing, so the order must
// follow the enum.
constexpr const char* Movements[] = {"Rigid", "Rotation", "Translation"};

bool Refuse(const std::string& reason) {
  QORZULOutput::GetOut() << "[Error] " + reason + "\n";
  return false;
}

/// `depth` is the number of joints before this one.
bool IsWithinReach(int depth) {
  // If the limit were 3, depths 0, 1 and 2 would pass and a fourth joint in a row would be
  // refused.
  return depth < LongestJsonChain ||
         Refuse("A robot has a chain of more than " + std::to_string(LongestJsonChain) + " joints");
}

// ---- reading

const Services& GetServices() {
  if (!Services::Default().GetUserCheckAndGet(Services::AxisType))
    Services::RegisterCheckAndGetQORMathExtension(nullptr);
  return Services::Default();
}

template <class T>
bool Get(const JUVSysJSONValue& document, const char* key, T& target) {
  return GetServices().CheckAndGet(document, key, target);
}
// GetOr reaches this overload and the next through the type of its target. They name the axis type
// explicitly, which the template does not.
bool Get(const JUVSysJSONValue& document, const char* key, QORMathAxis& target) {
  return GetServices().CheckAndGet(document, Services::AxisType, key, &target);
}
bool Get(const JUVSysJSONValue& document, const char* key, std::vector<QORMathAxis>& target) {
  return GetServices().CheckAndGet(document, Services::AxesType, key, &target);
}

bool Has(const JUVSysJSONValue& document, const char* key) {
  JUVSysJSONValue member;
  return document.GetMember(key, member);
}

/// A member that may be missing.
template <class T>
T GetOr(const JUVSysJSONValue& document, const char* key, const T& present) {
  T read{};
  if (Get(document, key, read)) return read;
  // A missing member passes in silence, while one that is there but unreadable gets a warning.
  // Both yield `present`.
  if (Has(document, key))
    QORZULOutput::GetOut() << "[Warning] \"" + std::string(key) + "\" cannot be read and is left out\n";
  return present;
}

bool ReadNode(const JUVSysJSONValue& document, PPRobotNodeModel& node, int depth);

bool ReadJoint(const JUVSysJSONValue& document, PPRobotJointModel& joint, int depth) {
  if (!IsWithinReach(depth)) return false;
  std::vector<double> limits(2);
  joint.GetDofLimits(limits[0], limits[1]);
  if (Has(document, "DofLimits")) {
    if (!Get(document, "DofLimits", limits)) return Refuse("DofLimits must be an array of 2 value");
    // Negated so that limits that are not numbers are refused as well; equal limits are allowed.
    if (!(limits[0] <= limits[1])) return Refuse("DofLimits must not be turned around");
  }
  JUVSysJSONValue child;
  if (!Get(document, "Node", child)) return Refuse("A joint needs a \"Node\"");
  const auto node = zul::MakeShared<PPRobotNodeModel>();
  // Up to here the joint is untouched, so a refusal leaves it as it was.
  if (!ReadNode(child, *node, depth + 1)) return false;

  joint.SetFrameInParent(GetOr(document, "FrameInParent", joint.GetFrameInParent()));
  joint.SetFrameInChild(GetOr(document, "FrameInChild", joint.GetFrameInChild()));
  joint.SetDofLimits(limits[0], limits[1]);
  const QORUnicodeString movement = GetOr(document, "Movement", QORUnicodeString());
  // An unknown name, such as the "?" that WriteJoint can put out, matches nothing and leaves the
  // movement as it is.
  for (int i = 0; i < std::ssize(Movements); ++i)
    if (movement == Movements[i]) joint.SetMovement(static_cast<PPRobotJointModel::DofMovement>(i));
  joint.SetChildBody(node);
  return true;
}

bool ReadNode(const JUVSysJSONValue& document, PPRobotNodeModel& node, int depth) {
  JUVSysJSONValue body;
  int id = node.GetBodyId();
  // A fault does not end the reading: the joints are still gone through, so that one run can
  // report the faults of several. The node may then be partly filled, and the caller has to
  // discard it on false.
  bool isSound = (Get(document, "Body", body) && Get(body, "id", id)) ||
                 Refuse("A node needs a \"Body\" with an \"id\"");
  node.SetBodyId(id);
  node.SetAttachedFrames(GetOr(body, "Markers", node.GetAttachedFrames()));
  for (const JUVSysJSONValue& element : GetOr(document, "Joints", std::vector<JUVSysJSONValue>())) {
    const auto joint = zul::MakeShared<PPRobotJointModel>();
    if (ReadJoint(element, *joint, depth))
      node.AddJoint(joint);
    else
      isSound = false;
  }
  return isSound;
}

// ---- writing

JUVSysJSONValue Numbers(const std::vector<double>& numbers) {
  JUVSysJSONArray array;
  for (const double number : numbers) array.Push(number);
  return array;
}

/// The bodies that carry what is being written.
using Carriers = std::set<const PPRobotNodeModel*>;

JUVSysJSONValue WriteNode(const PPRobotNodeModel& node, int depth, Carriers& carriers);

/// Without a "Node" the joint cannot be read back, so nobody takes a part of a robot for the whole.
JUVSysJSONValue WriteJoint(const PPRobotJointModel& joint, int depth, Carriers& carriers) {
  std::vector<double> limits(2);
  joint.GetDofLimits(limits[0], limits[1]);
  const int movement = joint.GetMovement();
  JUVSysJSONObject object;
  object.Push({"FrameInParent", ToJson(joint.GetFrameInParent())});
  object.Push({"FrameInChild", ToJson(joint.GetFrameInChild())});
  object.Push({"Movement", movement >= 0 && movement < std::ssize(Movements) ? Movements[movement] : "?"});
  object.Push({"DofLimits", Numbers(limits)});
  const PPRobotNodeModel* const child = joint.GetChildBody().get();
  // IsWithinReach prints an error, so it comes last and is asked only about a child that would
  // otherwise be written.
  if (child && !carriers.contains(child) && IsWithinReach(depth))
    object.Push({"Node", WriteNode(*child, depth + 1, carriers)});
  return object;
}

JUVSysJSONValue WriteNode(const PPRobotNodeModel& node, int depth, Carriers& carriers) {
  JUVSysJSONArray markers, joints;
  for (const QORMathAxis& frame : node.GetAttachedFrames()) markers.Push(ToJson(frame));
  // Listed only while its joints are written, so the set holds the path down to the current body.
  // A body on two separate arms is written twice; one that leads back to itself is not.
  carriers.insert(&node);
  for (const auto& joint : node.GetJoints()) joints.Push(WriteJoint(*joint, depth, carriers));
  carriers.erase(&node);
  JUVSysJSONObject body, object;
  body.Push({"id", node.GetBodyId()});
  body.Push({"Markers", std::move(markers)});
  object.Push({"Body", std::move(body)});
  object.Push({"Joints", std::move(joints)});
  return object;
}

JUVSysJSONObject WriteModel(const PPRobotPlannerModel& model) {
  JUVSysJSONObject object;
  // A model without a root gets no "Node", and FromJson refuses such a document.
  if (model.GetRoot()) object.Push({"Node", ToJson(*model.GetRoot())});
  object.Push({"RootPosition", ToJson(model.GetRootPosition())});
  object.Push({"JointDofState", Numbers(model.GetJointDofState())});
  return object;
}

}  // namespace

bool FromJson(const JUVSysJSONValue& document, PPRobotJointModel& joint) {
  return ReadJoint(document, joint, 0);
}
bool FromJson(const JUVSysJSONValue& document, PPRobotNodeModel& node) { return ReadNode(document, node, 0); }

bool FromJson(const JUVSysJSONValue& document, PPRobotPlannerModel& model) {
  JUVSysJSONValue rootDocument;
  if (!Get(document, "Node", rootDocument)) return Refuse("A robot needs a \"Node\"");
  const auto root = zul::MakeShared<PPRobotNodeModel>();
  // Read into a separate root, so that a faulty document leaves the model unchanged.
  if (!FromJson(rootDocument, *root)) return false;
  model.SetRoot(root);
  model.SetRootPosition(GetOr(document, "RootPosition", model.GetRootPosition()));
  // The values follow the order of the joints in GetBranches. With fewer values than joints,
  // PPRobot computes no placements.
  model.SetJointDofState(GetOr(document, "JointDofState", model.GetJointDofState()));
  return true;
}

JUVSysJSONValue ToJson(const PPRobotJointModel& joint) {
  Carriers carriers;
  return WriteJoint(joint, 0, carriers);
}

JUVSysJSONValue ToJson(const PPRobotNodeModel& node) {
  Carriers carriers;
  return WriteNode(node, 0, carriers);
}

JUVSysJSONValue ToJson(const PPRobotPlannerModel& model) { return WriteModel(model); }
JUVSysJSONValue ToJson(const QORMathAxis& frame) { return QORMathJSON::json(frame); }
JUVSysJSONValue ToJson(const QORMathTransformation& transformation) {
  return QORMathJSON::json(transformation);
}

JUVSysJSONValue ToJson(const QORBVHTreeSet& trees, const std::string& name) {
  using Writer = void(const QORBVHTreeSet&, std::string, JUVSysJSONValue&);
  JUVSysJSONValue value;
  // Looked up by name at run time, so the value stays empty if the function is not found. The cast
  // is unchecked: the function must have exactly the Writer signature.
  if (void* writer = QORGetFunctionAddress("QORPolyhedralVisuOperators", "QORPolyVisuBVHTreeSetToJson"))
    reinterpret_cast<Writer*>(writer)(trees, name, value);
  return value;
}

JUVSysJSONValue ToJson(const PPRobot& robot, const std::string& name) {
  JUVSysJSONObject planner = robot.GetRobotModel() ? WriteModel(*robot.GetRobotModel()) : JUVSysJSONObject();
  planner.Push({"Precision", 0.1});
  planner.Push({"DistanceScale", 1000});
  // One zero for each degree of freedom, so a robot with six gets six zeros and one without a
  // model an empty array.
  planner.Push({"JointDofTarget", Numbers(std::vector<double>(robot.GetNbDof()))});
  JUVSysJSONObject object;
  object.Push(
      {"Movable", robot.GetBodyReps() ? ToJson(*robot.GetBodyReps(), name + ".move") : JUVSysJSONValue()});
  object.Push({"scene", JUVSysJSONArray()});
  object.Push({"RobotPlanner", std::move(planner)});
  return object;
}

}  // namespace QORPolyPPRobotServices
