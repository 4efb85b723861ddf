#include "PPRobot.h"

#include <algorithm>

#include "QORBVHTreeSet.h"
#include "QORPolyPPRobotServices.h"
#include "QORZULOutput.h"

PPRobot::PPRobot(zul::SharedPtr<PPRobotPlannerModel> model, QORBVHTreeSet* bodies) : _bodies(bodies) {
  SetRobotModel(std::move(model));
}

zul::SharedPtr<PPRobot> PPRobot::Clone(QORBVHTreeSet* bodies) const {
  return zul::MakeShared<PPRobot>(_model, bodies);
}

void PPRobot::SetRobotModel(zul::SharedPtr<PPRobotPlannerModel> model) {
  _model = std::move(model);
  _branches.clear(), _partIds.clear();
  if (!_model) return;
  _branches = PPRobotNodeModel::GetBranches(_model->GetRoot());
  _partIds = _model->GetRobotPartIdList();
}

zul::SharedPtr<PPRobotJointModel> PPRobot::GetJointOfDof(int dof) const {
  return dof >= 0 && dof < GetNbDof() ? _branches[dof + 1].joint : nullptr;
}

std::map<const PPRobotJointModel*, int> PPRobot::GetJointToDofMapping() const {
  std::map<const PPRobotJointModel*, int> numbers;
  for (int dof = 0; dof < GetNbDof(); ++dof) numbers[_branches[dof + 1].joint.get()] = dof;
  return numbers;
}

std::vector<zul::SharedPtr<PPRobotJointModel>> PPRobot::GetCommendableJoint() const {
  std::vector<zul::SharedPtr<PPRobotJointModel>> joints;
  for (const auto& branch : _branches)
    if (branch.joint && branch.joint->GetMovement() != PPRobotJointModel::Rigid)
      joints.push_back(branch.joint);
  return joints;
}

PPRobot::StateValidity PPRobot::IsValidState(const std::vector<double>& values, double tolerance,
                                             double rotationTolerance) const {
  StateValidity result;
  if (static_cast<int>(values.size()) != GetNbDof()) return result;
  for (int dof = 0; dof < GetNbDof(); ++dof) {
    const PPRobotJointModel& joint = *GetJointOfDof(dof);
    double low, high;
    joint.GetDofLimits(low, high);
    const double slack = joint.GetMovement() == PPRobotJointModel::Rotation ? rotationTolerance : tolerance;
    if (values[dof] >= low - slack && values[dof] <= high + slack) continue;
    result.outside.push_back(dof);
    QORZULOutput::GetOut() << "PPRobot::IsValidState Dof(" + std::to_string(values[dof]) +
                                  ") not in Limit [" + std::to_string(low) + "," + std::to_string(high) +
                                  "]\n";
  }
  result.valid = result.outside.empty();
  return result;
}

std::vector<QORMathTransformation> PPRobot::ComputePartTransfo(const std::vector<double>& values) const {
  std::vector<QORMathTransformation> placements;
  if (!_model || static_cast<int>(values.size()) != GetNbDof()) return placements;
  std::vector<QORMathTransformation> all(_branches.size());  // joints without a child included
  for (size_t i = 0; i < _branches.size(); ++i) {
    const auto& [joint, node, parent] = _branches[i];
    if (joint) {
      QORMathTransformation toJoint, fromJoint;
      toJoint.SetFromOIJKToAxis(joint->GetFrameInParent());
      fromJoint.SetFromAxisToOIJK(joint->GetFrameInChild());
      all[i] = all[parent] * toJoint *
               QORPolyPPRobotServices::GetTransfoFromDof(joint->GetMovement(), values[i - 1]) * fromJoint;
    } else {
      all[i].SetFromOIJKToAxis(_model->GetRootPosition());
    }
    if (node) placements.push_back(all[i]);
  }
  return placements;
}

std::optional<QORMathTransformation> PPRobot::GetTranfoOfPart(
    int bodyId, const std::vector<QORMathTransformation>& placements) const {
  const size_t index = std::find(_partIds.begin(), _partIds.end(), bodyId) - _partIds.begin();
  if (index >= _partIds.size() || index >= placements.size()) return {};
  return placements[index];
}

bool PPRobot::UpdateJointState(const std::vector<double>& values) {
  if (static_cast<int>(values.size()) != GetNbDof()) return false;
  const auto placements = ComputePartTransfo(values);
  if (_bodies)
    for (size_t i = 0; i < placements.size(); ++i) _bodies->ModifyTreePosition(_partIds[i], placements[i]);
  return true;
}
