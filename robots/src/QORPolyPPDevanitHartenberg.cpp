#include "QORPolyPPDevanitHartenberg.h"

#include <cmath>
#include <ostream>

#include "QORZULOutput.h"

namespace QORPolyPPRobotServices {

namespace {

using Converter = DevanitHartenbergPPRobotModelConverter;
using JointPtr = zul::SharedPtr<PPRobotJointModel>;
using NodePtr = zul::SharedPtr<PPRobotNodeModel>;

/// The frame of a joint whose z lies where the matrix puts it: its first direction is that z.
QORMathAxis JointFrame(const QORMathTransformation& matrix) {
  return {matrix * QORMathPoint(), matrix * QORMathVector(0, 0, 1), matrix * QORMathVector(1, 0, 0),
          matrix * QORMathVector(0, 1, 0)};
}

/// The matrix of such a frame.
QORMathTransformation JointMatrix(const QORMathAxis& frame) {
  QORMathTransformation matrix;
  matrix.SetFromOIJKToAxis(
      {frame.GetOrigin(), frame.GetSecondDirection(), frame.GetThirdDirection(), frame.GetFirstDirection()});
  return matrix;
}

NodePtr AddBody(PPRobotNodeModel& parent, const DevanitHartenbergParam& parameters,
                const QORMathTransformation& matrix, int id) {
  const auto node = zul::MakeShared<PPRobotNodeModel>();
  node->SetBodyId(id);
  const auto joint = zul::MakeShared<PPRobotJointModel>();
  joint->SetMovement(parameters.movement);
  joint->SetFrameInParent(JointFrame(matrix));
  joint->SetFrameInChild(JointFrame(matrix));
  joint->SetChildBody(node);
  parent.AddJoint(joint);
  return node;
}

}  // namespace

QORMathTransformation DevanitHartenbergParam::ToMatrix() const {
  const double ct = std::cos(theta), st = std::sin(theta), ca = std::cos(alpha), sa = std::sin(alpha);
  return {{ct, -ca * st, st * sa, st, ct * ca, -sa * ct, 0, sa, ca}, {R * ct, R * st, D}};
}

DevanitHartenbergParam DevanitHartenbergParam::FromMatrix(const QORMathTransformation& matrix,
                                                          PPRobotJointModel::DofMovement movement) {
  const QORMath3x3Matrix& m = matrix.GetMatrix();
  const QORMathVector& v = matrix.GetVector();
  return {std::atan2(m.GetCoef(3, 2), m.GetCoef(3, 3)), std::hypot(v.x, v.y),
          std::atan2(m.GetCoef(2, 1), m.GetCoef(1, 1)), v.z, movement};
}

std::ostream& operator<<(std::ostream& stream, const DevanitHartenbergParam& p) {
  return stream << "DH alpha:" << p.alpha << " theta:" << p.theta << " R:" << p.R << " D:" << p.D
                << " Movement:" << p.movement;
}

NodePtr Converter::BuildRobotModel(const std::vector<DevanitHartenbergParam>& chain, int firstBodyId) {
  const auto root = zul::MakeShared<PPRobotNodeModel>();
  root->SetBodyId(firstBodyId);
  NodePtr last = root;
  QORMathTransformation matrix;
  for (const DevanitHartenbergParam& parameters : chain) {
    matrix = matrix * parameters.ToMatrix();
    last = AddBody(*last, parameters, matrix, ++firstBodyId);
  }
  return root;
}

NodePtr Converter::BuildRobotModel(const std::vector<DevanitHartenbergNode>& joints, int firstBodyId) {
  struct Open {
    const DevanitHartenbergNode* joint;
    NodePtr parent;
    QORMathTransformation matrix;  ///< of the parent's joint
  };
  const auto root = zul::MakeShared<PPRobotNodeModel>();
  root->SetBodyId(firstBodyId);
  std::vector<Open> open;
  const auto push = [&](const std::vector<DevanitHartenbergNode>& children, const NodePtr& parent,
                        const QORMathTransformation& matrix) {
    for (auto child = children.rbegin(); child != children.rend(); ++child)
      open.push_back({&*child, parent, matrix});
  };
  push(joints, root, {});
  while (!open.empty()) {
    const auto [joint, parent, before] = open.back();
    open.pop_back();
    const QORMathTransformation matrix = before * joint->parameters.ToMatrix();
    push(joint->children, AddBody(*parent, joint->parameters, matrix, ++firstBodyId), matrix);
  }
  return root;
}

std::vector<JointPtr> Converter::FromRobotModel(const NodePtr& root,
                                                std::vector<DevanitHartenbergNode>& joints) {
  std::vector<JointPtr> incompatible;
  const auto branches = PPRobotNodeModel::GetBranches(root);
  std::vector<DevanitHartenbergNode> nodes(branches.size());
  for (size_t i = 1; i < branches.size(); ++i) {
    const PPRobotJointModel& joint = *branches[i].joint;
    const JointPtr& above = branches[branches[i].parent].joint;
    QORMathTransformation back;
    JointMatrix(above ? above->GetFrameInChild() : JointFrame({})).ComputeInverse(back);
    const QORMathTransformation relative = back * JointMatrix(joint.GetFrameInParent());
    nodes[i].parameters = DevanitHartenbergParam::FromMatrix(relative, joint.GetMovement());

    double wanted[12], got[12];
    relative.GetCoefficients(wanted);
    nodes[i].parameters.ToMatrix().GetCoefficients(got);
    for (int k = 0; k < 12; ++k) {
      if (std::abs(wanted[k] - got[k]) <= 0.001) continue;
      incompatible.push_back(branches[i].joint);
      QORZULOutput::GetOut() << "Joint " << (branches[i].node ? branches[i].node->GetBodyId() : 0)
                             << " is not compatible with dhparameter!\n"
                             << nodes[i].parameters << "\n";
      break;
    }
  }
  // Children before their parents, so that each is complete when it is moved; the first child is moved last.
  for (size_t i = branches.size(); i-- > 1;) {
    auto& siblings = nodes[branches[i].parent].children;
    siblings.insert(siblings.begin(), std::move(nodes[i]));
  }
  joints = branches.empty() ? std::vector<DevanitHartenbergNode>() : std::move(nodes[0].children);
  return incompatible;
}

}  // namespace QORPolyPPRobotServices
