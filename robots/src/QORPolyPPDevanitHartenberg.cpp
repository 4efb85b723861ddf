/*
 * Converts between Denavit-Hartenberg parameters and robot trees. Building multiplies the link
 * matrices along the way and puts both frames of a joint at the product, so the frames are given
 * in the coordinates the chain starts from. Reading back takes the matrix between neighbouring
 * joints and derives four parameters from it. Four numbers cannot describe every placement, so the
 * result is checked, and joints that fail are reported and returned.
 */
#include "QORPolyPPDevanitHartenberg.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "QORMathJSON.h"
#include "QORZULOutput.h"

namespace QORPolyPPRobotServices {

namespace {

using Converter = DevanitHartenbergPPRobotModelConverter;
using JointPtr = zul::SharedPtr<PPRobotJointModel>;
using NodePtr = zul::SharedPtr<PPRobotNodeModel>;

/// The frame of a joint whose z lies where the matrix puts it: its first direction is that z.
QORMathAxis JointFrame(const QORMathTransformation& matrix) {
  const QORMathAxis& frame = Converter::ReferenceFrame;
  return {matrix * frame.GetOrigin(), matrix * frame.GetFirstDirection(), matrix * frame.GetSecondDirection(),
          matrix * frame.GetThirdDirection()};
}

/// The matrix of such a frame.
QORMathTransformation JointMatrix(const QORMathAxis& frame) {
  // The joint frame keeps z first, while the matrix wants x, y, z, hence the order second, third,
  // first.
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
  // With equal frames the two matrices cancel in PlaceChild when the motion is the identity, so
  // there the coordinates of child and parent coincide.
  joint->SetFrameInParent(JointFrame(matrix));
  joint->SetFrameInChild(JointFrame(matrix));
  joint->SetChildBody(node);
  parent.AddJoint(joint);
  return node;
}

bool AreNear(const QORMathTransformation& a, const QORMathTransformation& b) {
  double first[12], second[12];
  a.GetCoefficients(first), b.GetCoefficients(second);
  // Rotation and translation share one absolute bound: a difference of 0.0005 passes and 0.002
  // fails, in an angle coefficient as in a length.
  return std::equal(first, first + 12, second, [](double x, double y) { return std::abs(x - y) <= 0.001; });
}

void ReportIncompatible(int bodyId, const DevanitHartenbergParam& parameters,
                        const QORMathTransformation& wanted) {
  std::ostringstream message;
  message << "Joint " << bodyId << " is not compatible with dhparameter!\n" << parameters << '\n';
  for (const QORMathTransformation& matrix : {wanted, parameters.ToMatrix()}) {
    QORUnicodeString text;
    QORMathJSON::json(matrix).Stringify(text, true, "");
    message << text.ToString() << '\n';
  }
  QORZULOutput::GetOut() << message.str();
}

}  // namespace

QORMathTransformation DevanitHartenbergParam::ToMatrix() const {
  const double ct = std::cos(theta), st = std::sin(theta), ca = std::cos(alpha), sa = std::sin(alpha);
  return {{ct, -ca * st, st * sa, st, ct * ca, -sa * ct, 0, sa, ca}, {R * ct, R * st, D}};
}

void DevanitHartenbergParam::FromMatrix(const QORMathTransformation& matrix,
                                        PPRobotJointModel::DofMovement newMovement) {
  // Each angle is read from a sine and a cosine that ToMatrix leaves unmixed with the other angle.
  // R is a length and so never negative: a translation of (0, 2, 1) gives R 2 and D 1.
  const QORMath3x3Matrix& m = matrix.GetMatrix();
  const QORMathVector& v = matrix.GetVector();
  *this = {std::atan2(m.GetCoef(3, 2), m.GetCoef(3, 3)), std::hypot(v.x, v.y),
           std::atan2(m.GetCoef(2, 1), m.GetCoef(1, 1)), v.z, newMovement};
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
    // The product runs on from link to link: two links with R 2 and R 3 and no angles put their
    // joints at x = 2 and x = 5.
    matrix = matrix * parameters.ToMatrix();
    last = AddBody(*last, parameters, matrix, ++firstBodyId);
  }
  return root;
}

NodePtr Converter::BuildRobotModel(const DevanitHartenbergNode& joint, int& bodyId, NodePtr parent,
                                   const QORMathTransformation& matrix) {
  // bodyId comes in as the last number in use: a new root takes it as it is, and each joint raises
  // it before use. With 10 and no parent, the root is 10 and the first body 11. Afterwards it
  // holds the last number given out.
  if (!parent) {
    parent = zul::MakeShared<PPRobotNodeModel>();
    parent->SetBodyId(bodyId);
  }
  struct Open {
    const DevanitHartenbergNode* joint;
    NodePtr carrier;
    QORMathTransformation before;  ///< the matrix of the carrier's joint
  };
  std::vector<Open> open{{&joint, parent, matrix}};
  while (!open.empty()) {
    const auto [next, carrier, before] = open.back();
    open.pop_back();
    const QORMathTransformation after = before * next->parameters.ToMatrix();
    const NodePtr body = AddBody(*carrier, next->parameters, after, ++bodyId);
    for (auto child = next->children.rbegin(); child != next->children.rend(); ++child)
      open.push_back({&*child, body, after});
  }
  return parent;
}

std::vector<JointPtr> Converter::FromRobotModel(DevanitHartenbergNode& joint, const NodePtr& body,
                                                const QORMathAxis& frame) {
  std::vector<JointPtr> incompatible;
  const auto branches = PPRobotNodeModel::GetBranches(body);
  // Depth first, a node only moves when it gets a sibling, and by then all its children are there.
  std::vector<DevanitHartenbergNode*> nodes{&joint};
  // Entry 0 is the body itself, and `joint` stands for it: it receives children, but its own
  // parameters stay as they are.
  for (size_t i = 1; i < branches.size(); ++i) {
    const auto& [current, child, parent] = branches[i];
    const JointPtr& above = branches[parent].joint;
    QORMathTransformation back;
    // The first body has no joint above it, so `frame` takes the place of the frame on its side.
    JointMatrix(above ? above->GetFrameInChild() : frame).ComputeInverse(back);
    // With the joint above at x = 2 and this one at x = 5, the relative x is 3, which belongs to
    // this link alone.
    const QORMathTransformation relative = back * JointMatrix(current->GetFrameInParent());
    nodes.push_back(&nodes[parent]->children.emplace_back());
    DevanitHartenbergParam& parameters = nodes.back()->parameters;
    parameters.FromMatrix(relative, current->GetMovement());
    // A joint that does not fit still keeps its node, so that nodes and branches go on sharing
    // their indices.
    if (AreNear(relative, parameters.ToMatrix())) continue;
    incompatible.push_back(current);
    ReportIncompatible(child ? child->GetBodyId() : 0, parameters, relative);
  }
  return incompatible;
}

}  // namespace QORPolyPPRobotServices
