/*
 * Keeps the joints and attached frames of a body, and flattens and copies the tree below it
 * without recursion. AddJoint and SetJoints keep null joints out, and the loops rely on that when
 * they read through a joint pointer. GetBranches also ends when a joint leads back to a body above
 * it, and so does Clone, which is built on it.
 */
#include "PPRobotNodeModel.h"

#include <new>
#include <unordered_set>

/// Takes over the joints of the bodies that go with this one, so that a long chain needs no deep recursion.
/// If there is no memory for a branch, the body at its root does the same.
PPRobotNodeModel::~PPRobotNodeModel() {
  while (!_joints.empty()) {
    const zul::SharedPtr<PPRobotJointModel> joint = std::move(_joints.back());
    _joints.pop_back();
    PPRobotNodeModel* child = joint->GetChildBody().get();
    // The local pointer holds one reference to the joint, and the joint one to its child. A higher
    // count means another owner, who must still find the joints in place.
    if (joint->GetRefCount() > 1 || !child || child->GetRefCount() > 1) continue;
    try {
      // Copied first and cleared afterwards, so if the insertion throws, the child still has its
      // joints and releases them itself.
      _joints.insert(_joints.end(), child->_joints.begin(), child->_joints.end());
      child->_joints.clear();
    } catch (const std::bad_alloc&) {
    }
  }
}

zul::SharedPtr<PPRobotJointModel> PPRobotNodeModel::GetJoint(int index) const {
  return index >= 0 && index < GetNbJoints() ? _joints[index] : nullptr;
}

void PPRobotNodeModel::SetJoints(std::vector<zul::SharedPtr<PPRobotJointModel>> joints) {
  std::erase(joints, nullptr);
  _joints = std::move(joints);
}

int PPRobotNodeModel::AddJoint(zul::SharedPtr<PPRobotJointModel> joint) {
  if (!joint) return -1;
  _joints.push_back(std::move(joint));
  return GetNbJoints() - 1;
}

int PPRobotNodeModel::AddAttachedFrames(const QORMathAxis& frame) {
  _frames.push_back(frame);
  return static_cast<int>(_frames.size()) - 1;
}

std::vector<PPRobotNodeModel::Branch> PPRobotNodeModel::GetBranches(
    const zul::SharedPtr<PPRobotNodeModel>& root) {
  std::vector<Branch> branches, open;
  std::unordered_set<const PPRobotNodeModel*> carriers;  // the bodies from the root to the branch `last`
  int last = -1;
  if (root) open.push_back({{}, root, -1});
  while (!open.empty()) {
    Branch& branch = branches.emplace_back(std::move(open.back()));
    open.pop_back();
    // Climbs back to the parent of this branch and forgets the bodies left behind. After root, A
    // and C below A, a second branch B of the root drops C, then A.
    for (; last != branch.parent; last = branches[last].parent) carriers.erase(branches[last].node.get());
    // A body already on the path is taken out of the entry, which leaves a joint without a child
    // and breaks the loop. The same body on two separate arms is listed twice.
    if (branch.node && !carriers.insert(branch.node.get()).second) branch.node.Reset();
    const PPRobotNodeModel* node = branch.node.get();
    if (!node) continue;
    last = static_cast<int>(branches.size()) - 1;
    for (auto joint = node->_joints.rbegin(); joint != node->_joints.rend(); ++joint)
      open.push_back({*joint, (*joint)->GetChildBody(), last});
  }
  return branches;
}

zul::SharedPtr<PPRobotNodeModel> PPRobotNodeModel::Clone() const {
  std::vector<zul::SharedPtr<PPRobotNodeModel>> clones;
  for (const Branch& branch : GetBranches(const_cast<PPRobotNodeModel*>(this))) {
    clones.push_back(branch.node ? zul::MakeShared<PPRobotNodeModel>(*branch.node) : nullptr);
    if (clones.back()) clones.back()->_joints.clear(), clones.back()->_frameNames.clear();
    if (!branch.joint) continue;
    const auto joint = zul::MakeShared<PPRobotJointModel>(*branch.joint);
    joint->SetChildBody(clones.back());
    clones[branch.parent]->AddJoint(joint);
  }
  return clones.front();
}
