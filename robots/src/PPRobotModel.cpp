/*
 * Stores a robot as a tree in which bodies hold joints and a joint leads to a child body, and
 * answers questions about it. GetBranches flattens the tree into a list with parents before
 * children, and the body copy, the visitor and the searches by id loop over that list instead of
 * recursing. Joints must not lead back to a body above them, because the walk ends only when no
 * branch is left open.
 */
#include <algorithm>

#include "PPRobotPlannerModel.h"

PPRobotJointModel::PPRobotJointModel() = default;
PPRobotJointModel::PPRobotJointModel(const PPRobotJointModel&) = default;
PPRobotJointModel::~PPRobotJointModel() = default;
void PPRobotJointModel::SetChildBody(zul::SharedPtr<PPRobotNodeModel> child) { _child = std::move(child); }

zul::SharedPtr<PPRobotJointModel> PPRobotJointModel::Clone() const {
  const auto clone = zul::MakeShared<PPRobotJointModel>(*this);
  if (_child) clone->SetChildBody(_child->Clone());
  return clone;
}

// The joint must not be null, since GetBranches reads through the pointer. The result is its index
// among the joints of this body.
int PPRobotNodeModel::AddJoint(zul::SharedPtr<PPRobotJointModel> joint) {
  _joints.push_back(std::move(joint));
  return static_cast<int>(_joints.size()) - 1;
}

int PPRobotNodeModel::AddAttachedFrames(const QORMathAxis& frame) {
  _frames.push_back(frame);
  return static_cast<int>(_frames.size()) - 1;
}

std::vector<PPRobotNodeModel::Branch> PPRobotNodeModel::GetBranches(
    const zul::SharedPtr<PPRobotNodeModel>& root) {
  std::vector<Branch> branches, open;
  if (root) open.push_back({{}, root, -1});
  while (!open.empty()) {
    branches.push_back(std::move(open.back()));
    open.pop_back();
    const zul::SharedPtr<PPRobotNodeModel> node = branches.back().node;
    if (!node) continue;
    const int parent = static_cast<int>(branches.size()) - 1;
    // Pushed in reverse because the last one in is taken out first. A root with joints A and B,
    // where the body of A carries C, gives root, A, C, B with the parents -1, 0, 1, 0.
    for (auto joint = node->_joints.rbegin(); joint != node->_joints.rend(); ++joint)
      open.push_back({*joint, (*joint)->GetChildBody(), parent});
  }
  return branches;
}

zul::SharedPtr<PPRobotNodeModel> PPRobotNodeModel::Clone() const {
  std::vector<zul::SharedPtr<PPRobotNodeModel>> clones;
  for (const Branch& branch : GetBranches(const_cast<PPRobotNodeModel*>(this))) {
    clones.push_back(branch.node ? zul::MakeShared<PPRobotNodeModel>(*branch.node) : nullptr);
    // The copied body still lists the original joints; cloned ones take their place as their
    // branches come up.
    if (clones.back()) clones.back()->_joints.clear();
    if (!branch.joint) continue;
    const auto joint = zul::MakeShared<PPRobotJointModel>(*branch.joint);
    joint->SetChildBody(clones.back());
    // The clone of the parent exists by now, and siblings arrive in order, so the cloned joints
    // keep their indices.
    clones[branch.parent]->AddJoint(joint);
  }
  return clones.front();
}

bool PPRobotPlannerModel::VisitFrom(Visitor& visitor, const zul::SharedPtr<PPRobotNodeModel>& node) {
  const auto branches = PPRobotNodeModel::GetBranches(node);
  std::vector<bool> isEntered(branches.size());
  for (size_t i = 0; i < branches.size(); ++i) {
    const auto& [joint, child, parent] = branches[i];
    // A body the visitor turns down keeps its flag false, and so does everything below it, while a
    // joint it turns down ends the whole walk.
    if (parent >= 0 && !isEntered[parent]) continue;
    if (joint && !visitor.visit(*joint)) return false;
    isEntered[i] = child && visitor.visit(*child);
  }
  return true;
}

zul::SharedPtr<PPRobotNodeModel> PPRobotPlannerModel::GetNodeById(int bodyId) const {
  for (const auto& branch : PPRobotNodeModel::GetBranches(_root))
    if (branch.node && branch.node->GetBodyId() == bodyId) return branch.node;
  return {};
}

zul::SharedPtr<PPRobotJointModel> PPRobotPlannerModel::GetJointByChildId(int bodyId) const {
  for (const auto& branch : PPRobotNodeModel::GetBranches(_root))
    if (branch.joint && branch.node && branch.node->GetBodyId() == bodyId) return branch.joint;
  return {};
}

zul::SharedPtr<PPRobotNodeModel> PPRobotPlannerModel::GetParentNodeOfId(int bodyId) const {
  const auto branches = PPRobotNodeModel::GetBranches(_root);
  for (const auto& branch : branches)
    if (branch.joint && branch.node && branch.node->GetBodyId() == bodyId)
      return branches[branch.parent].node;
  return {};
}

std::vector<int> PPRobotPlannerModel::GetRobotPartIdList() const {
  std::vector<int> ids;
  for (const auto& branch : PPRobotNodeModel::GetBranches(_root))
    if (branch.node) ids.push_back(branch.node->GetBodyId());
  return ids;
}

std::vector<int> PPRobotPlannerModel::GetRobotLeafPartIdList() const {
  std::vector<int> ids;
  // Joints are counted, not the bodies behind them, so a body whose joint has no child is not a
  // leaf.
  for (const auto& branch : PPRobotNodeModel::GetBranches(_root))
    if (branch.node && branch.node->GetJoints().empty()) ids.push_back(branch.node->GetBodyId());
  return ids;
}
