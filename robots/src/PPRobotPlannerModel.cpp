/*
 * Searches and visits the body tree through the flat list from PPRobotNodeModel::GetBranches,
 * which is built anew on each call. Parents come first, so where an id occurs twice the first
 * match wins, and GetRobotPartIdList has the order that PPRobot needs for its placements.
 */
#include "PPRobotPlannerModel.h"

bool PPRobotPlannerModel::VisitFrom(Visitor& visitor, const zul::SharedPtr<PPRobotNodeModel>& node) {
  const auto branches = PPRobotNodeModel::GetBranches(node);
  std::vector<bool> isEntered(branches.size());
  for (size_t i = 0; i < branches.size(); ++i) {
    const auto& [joint, child, parent] = branches[i];
    // Flags start out false, so skipping a branch skips everything below it as well.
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
  // Unknown ids end here, and so does an id that only the root has, because its branch has no
  // joint.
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
  for (const auto& branch : PPRobotNodeModel::GetBranches(_root))
    if (branch.node && branch.node->GetJoints().empty()) ids.push_back(branch.node->GetBodyId());
  return ids;
}
