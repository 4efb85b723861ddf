/*
 * Places a child body relative to its parent from one joint value. The two frame setters prepare
 * the matrices in advance and PlaceChild multiplies them with the motion, so a frame and its
 * matrix must change together.
 */
#include "PPRobotJointModel.h"

#include "PPRobotNodeModel.h"
#include "QORPolyPPRobotServices.h"

PPRobotJointModel::PPRobotJointModel() = default;
PPRobotJointModel::PPRobotJointModel(const PPRobotJointModel&) = default;
PPRobotJointModel::PPRobotJointModel(PPRobotJointModel&&) noexcept = default;
PPRobotJointModel& PPRobotJointModel::operator=(const PPRobotJointModel&) = default;
PPRobotJointModel& PPRobotJointModel::operator=(PPRobotJointModel&&) noexcept = default;
PPRobotJointModel::~PPRobotJointModel() = default;
void PPRobotJointModel::SetChildBody(zul::SharedPtr<PPRobotNodeModel> child) { _child = std::move(child); }

void PPRobotJointModel::SetFrameInParent(const QORMathAxis& frame) {
  _frameInParent = frame;
  _toParent.SetFromOIJKToAxis(frame);
}

void PPRobotJointModel::SetFrameInChild(const QORMathAxis& frame) {
  _frameInChild = frame;
  // A failure is not reported here; it is kept, and PlaceChild returns it.
  _canLeaveChild = _fromChild.SetFromAxisToOIJK(frame);
}

HRESULT PPRobotJointModel::PlaceChild(double value, QORMathTransformation& placement) const {
  if (FAILED(_canLeaveChild)) return _canLeaveChild;
  // Read from the right: child to joint frame, the motion, joint frame to parent. If the motion is
  // the identity and both frames are equal, they cancel out.
  placement = _toParent * QORPolyPPRobotServices::GetTransfoFromDof(_movement, value) * _fromChild;
  return S_OK;
}

zul::SharedPtr<PPRobotJointModel> PPRobotJointModel::Clone() const {
  const auto clone = zul::MakeShared<PPRobotJointModel>(*this);
  if (_child) clone->SetChildBody(_child->Clone());
  return clone;
}
