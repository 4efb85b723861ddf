/*
 * Turns joint values into placements of the robot's bodies and passes these on to the trees in
 * _bodies. SetRobotModel flattens the body tree into _branches, and the computation counts on that
 * order: entry 0 is the root, and the joint of entry i takes value i - 1. _partIds lists the
 * bodies in the same order, so a placement and its body id share an index. The lists are taken
 * when the model is set, so a model whose tree changes later has to be set again.
 */
#include "PPRobot.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "QORBVHTreeSet.h"
#include "QORZULOutput.h"

PPRobot::PPRobot(zul::SharedPtr<PPRobotPlannerModel> model, QORBVHTreeSet* bodies) : _bodies(bodies) {
  PPRobot::SetRobotModel(std::move(model));
}

// The clone shares the model, and with it the joint state stored there; the trees are whatever the
// caller passes.
zul::SharedPtr<PPRobot> PPRobot::Clone(QORBVHTreeSet* bodies) const {
  return zul::MakeShared<PPRobot>(_model, bodies);
}

void PPRobot::SetRobotModel(zul::SharedPtr<PPRobotPlannerModel> model) {
  _model = std::move(model);
  _branches.clear(), _partIds.clear(), _partIndices.clear();
  if (!_model) return;
  _branches = PPRobotNodeModel::GetBranches(_model->GetRoot());
  _partIds = _model->GetRobotPartIdList();
  // emplace keeps an existing entry, so if two bodies carry the same id, it leads to the one met
  // first.
  for (std::size_t i = 0; i < _partIds.size(); ++i) _partIndices.emplace(_partIds[i], static_cast<int>(i));
  if (_model->GetJointDofState().empty() && GetNbJoints())
    _model->SetJointDofState(std::vector<double>(GetNbJoints()));
}

int PPRobot::GetNbDof() const { return _model ? static_cast<int>(_model->GetJointDofState().size()) : 0; }

std::vector<zul::SharedPtr<PPRobotJointModel>> PPRobot::GetCommendableJoint() const {
  std::vector<zul::SharedPtr<PPRobotJointModel>> joints;
  for (int dof = 0; dof < GetNbJoints(); ++dof) {
    const PPRobotJointModel::DofMovement movement = GetJoint(dof)->GetMovement();
    if (movement == PPRobotJointModel::Rotation || movement == PPRobotJointModel::Translation)
      joints.push_back(GetJoint(dof));
  }
  return joints;
}

std::map<int, PPRobotJointModel*> PPRobot::GetDofToJointMapping() const {
  std::map<int, PPRobotJointModel*> joints;
  // This entry gives GetJointToDofMapping the number -1 for a null joint.
  if (_model) joints[-1] = nullptr;
  for (int dof = 0; dof < GetNbJoints(); ++dof) joints[dof] = GetJoint(dof);
  return joints;
}

std::map<PPRobotJointModel*, int> PPRobot::GetJointToDofMapping() const {
  std::map<PPRobotJointModel*, int> numbers;
  for (const auto& [dof, joint] : GetDofToJointMapping()) numbers[joint] = dof;
  return numbers;
}

PPRobot::StateValidity PPRobot::IsValidState(const std::vector<double>& values, double tolerance,
                                             double rotationTolerance) const {
  StateValidity result;
  if (std::ssize(values) != GetNbDof()) return result;
  for (int dof = 0; dof < std::min(GetNbDof(), GetNbJoints()); ++dof) {
    const PPRobotJointModel& joint = *GetJoint(dof);
    double low, high;
    joint.GetDofLimits(low, high);
    const double slack = joint.GetMovement() == PPRobotJointModel::Rotation ? rotationTolerance : tolerance;
    // Limits of [0, 10] with a slack of 0.5 accept 10.4 and refuse 10.6. A value that is not a
    // number fails the comparison and counts as outside.
    if (values[dof] >= low - slack && values[dof] <= high + slack) continue;
    result.outside.push_back(dof);
    std::ostringstream message;
    message << "PPRobot::IsValidState Dof(" << values[dof] << ") not in Limit [" << low << ',' << high
            << "]\n";
    QORZULOutput::GetOut() << message.str();
  }
  result.valid = result.outside.empty() && GetNbDof() == GetNbJoints();
  return result;
}

std::vector<QORMathTransformation> PPRobot::ComputePartTransfo(const std::vector<double>& values) const {
  if (std::ssize(values) != GetNbDof() || GetNbDof() < GetNbJoints() ||
      !std::all_of(values.begin(), values.end(), [](double value) { return std::isfinite(value); }))
    return {};
  std::vector<QORMathTransformation> placements;
  placements.reserve(_branches.size());
  std::vector<QORMathTransformation> all(_branches.size());  // joints without a child included
  for (size_t i = 0; i < _branches.size(); ++i) {
    const auto& [joint, node, parent] = _branches[i];
    if (joint) {
      QORMathTransformation inParent;
      if (FAILED(joint->PlaceChild(values[i - 1], inParent))) return {};
      // A parent stands before its children in _branches, so all[parent] is already filled.
      all[i] = all[parent] * inParent;
    } else {
      all[i].SetFromOIJKToAxis(_model->GetRootPosition());
    }
    // A joint without a child gets no placement, which keeps the list in step with _partIds.
    if (node) placements.push_back(all[i]);
  }
  return placements;
}

std::optional<QORMathTransformation> PPRobot::GetTranfoOfPart(
    int bodyId, const std::vector<QORMathTransformation>& placements) const {
  const auto part = _partIndices.find(bodyId);
  if (part == _partIndices.end() || part->second >= std::ssize(placements)) return {};
  return placements[part->second];
}

bool PPRobot::UpdateJointState(const std::vector<double>& values) {
  // The placements are computed in full before a tree moves, so refused values leave the trees
  // where they were. The joint state in the model is not written here.
  const auto placements = ComputePartTransfo(values);
  if (std::ssize(values) != GetNbDof() || placements.size() != _partIds.size()) return false;
  if (_bodies)
    for (size_t i = 0; i < placements.size(); ++i) _bodies->ModifyTreePosition(_partIds[i], placements[i]);
  return true;
}
