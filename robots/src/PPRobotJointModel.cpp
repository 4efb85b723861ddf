#include "PPRobotJointModel.h"

#include "PPRobotNodeModel.h"

PPRobotJointModel::PPRobotJointModel() = default;
PPRobotJointModel::PPRobotJointModel(const PPRobotJointModel&) = default;
PPRobotJointModel::PPRobotJointModel(PPRobotJointModel&&) noexcept = default;
PPRobotJointModel& PPRobotJointModel::operator=(const PPRobotJointModel&) = default;
PPRobotJointModel& PPRobotJointModel::operator=(PPRobotJointModel&&) noexcept = default;
PPRobotJointModel::~PPRobotJointModel() = default;
void PPRobotJointModel::SetChildBody(zul::SharedPtr<PPRobotNodeModel> child) { _child = std::move(child); }

zul::SharedPtr<PPRobotJointModel> PPRobotJointModel::Clone() const {
  const auto clone = zul::MakeShared<PPRobotJointModel>(*this);
  if (_child) clone->SetChildBody(_child->Clone());
  return clone;
}
