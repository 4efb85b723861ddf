/*
 * Stateless helpers for robot kinematics: they turn joint values into transformations, sample
 * bounding volumes as points to measure how far a motion carries them, and rebuild a robot tree
 * around another root. Sampling starts from the box of the volume, and its points can be passed on
 * to the movement measure. Re-rooting works on copies of nodes and joints, and reports through its
 * output arguments how old and new joints correspond.
 */
#include "QORPolyPPRobotServices.h"

#include <algorithm>

#include "QORPolyAABB.h"
#include "QORPolyBVProperties.h"
#include "QORPolyBoundingSphere.h"
#include "QORPolyOBB.h"

QORMathTransformation QORPolyPPRobotServices::GetTransfoFromDof(PPRobotJointModel::DofMovement movement,
                                                                double value) {
  const QORMathVector axis(1, 0, 0);
  switch (movement) {
    case PPRobotJointModel::Rotation:
      return {QORMath3x3Matrix(value, axis), {}};
    case PPRobotJointModel::Translation:
      return QORMathTransformation(axis * value);
    default:
      return {};
  }
}

QORPolyPPPositionPtr QORPolyPPRobotServices::Convert(const std::vector<double>& values,
                                                     const QORPolyPPCartesianProduct& space) {
  // A value count that differs from the dimension of the space gives null, so callers must check
  // the result.
  return values.size() == space.Dimension() ? space.CreatePosition(values, true) : nullptr;
}

std::vector<double> QORPolyPPRobotServices::Convert(const QORPolyPPPosition& position) {
  return position.toVector();
}

QORMathBox QORPolyPPRobotServices::GetBox(const QORPolyBoundingVolume& volume) {
  if (volume.GetTypeID() != QORPolyBoundingVolume::AABB) return QORPolyBVProperties::GetEnclosingBox(volume);
  const QORMathBox box(static_cast<const QORPolyAABB&>(volume).GetBox());
  // An empty box is replaced by one built from two default points.
  return box.IsEmpty() ? QORMathBox({}, {}) : box;
}

std::vector<QORMathPoint> QORPolyPPRobotServices::GetSamplingOfBoundingVolume(
    const QORPolyBoundingVolume& volume) {
  const QORMathBox box = GetBox(volume);
  if (box.IsEmpty()) return {};
  if (volume.GetTypeID() == QORPolyBoundingVolume::OBB) {
    const auto corners = static_cast<const QORPolyOBB&>(volume).GetCorners();
    return {corners.begin(), corners.end()};
  }
  if (volume.GetTypeID() == QORPolyBoundingVolume::Sphere) {
    const auto& sphere = static_cast<const QORPolyBoundingSphere&>(volume);
    std::vector<QORMathPoint> extremes(6, sphere.GetCenter());
    // Each pair of indices serves one axis, even for plus and odd for minus: i = 3 moves the
    // centre by -radius along y.
    for (int i = 0; i < 6; ++i) extremes[i][i / 2] += i % 2 ? -sphere.GetRadius() : sphere.GetRadius();
    return extremes;
  }
  const QORMathPoint ends[] = {box.GetLow(), box.GetHigh()};
  std::vector<QORMathPoint> corners;
  // Bits 0, 1 and 2 of the index choose the low or high end in x, y and z, so 6 gives low x, high
  // y, high z.
  for (const int i : {0, 1, 2, 4, 7, 6, 5, 3})
    corners.push_back({ends[i & 1].x, ends[i >> 1 & 1].y, ends[i >> 2].z});
  return corners;
}

double QORPolyPPRobotServices::GetMaxMovementSquare(const std::vector<QORMathPoint>& points,
                                                    const QORMathTransformation& a,
                                                    const QORMathTransformation& b) {
  double largest = 0;
  // Squared distances avoid a root per point; without points the result stays 0.
  for (const QORMathPoint& p : points) largest = std::max(largest, (a * p).SquareDistanceTo(b * p));
  return largest;
}

QORMathTransformation QORPolyPPRobotServices::GetRelativeTransfoFromParentJoint(
    const PPRobotPlannerModel& model, const PPRobotNodeModel& node, const QORMathAxis& frame) {
  const auto joint = model.GetJointByChildId(node.GetBodyId());
  QORMathTransformation fromJoint, toFrame;
  fromJoint.SetFromAxisToOIJK(joint ? joint->GetFrameInChild() : QORMathAxis());
  toFrame.SetFromOIJKToAxis(frame);
  // The right-hand factor applies first, so a point goes through the joint's frame before the
  // target frame.
  return toFrame * fromJoint;
}

zul::SharedPtr<PPRobotNodeModel> QORPolyPPRobotServices::ChangeRoot(const PPRobotPlannerModel& model,
                                                                    int newRootId, JointSet& reversed,
                                                                    JointMap& oldToNew, JointMap& newToOld) {
  const auto branches = PPRobotNodeModel::GetBranches(model.GetRoot());
  std::vector<zul::SharedPtr<PPRobotNodeModel>> nodes;  // the new ones
  int newRoot = -1;
  for (const auto& branch : branches) {
    // A null entry keeps the indices of nodes equal to those of branches.
    nodes.push_back(branch.node ? zul::MakeShared<PPRobotNodeModel>(*branch.node) : nullptr);
    if (!branch.node) continue;
    // The copy starts without joints, as the loops below attach the new ones.
    nodes.back()->SetJoints({});
    nodes.back()->SetAttachedFramesNames({});
    if (newRoot < 0 && branch.node->GetBodyId() == newRootId) newRoot = static_cast<int>(nodes.size()) - 1;
  }
  if (newRoot < 0) return {};

  std::vector<bool> onWay(branches.size());  // from the new root up to the old one
  for (int i = newRoot; i > 0; i = branches[i].parent) onWay[i] = true;
  std::vector<zul::SharedPtr<PPRobotJointModel>> joints(branches.size());  // the new ones
  for (size_t i = 1; i < branches.size(); ++i) {
    const PPRobotJointModel& before = *branches[i].joint;
    const auto& after = joints[i] = zul::MakeShared<PPRobotJointModel>(before);
    oldToNew[branches[i].joint] = after, newToOld[after] = branches[i].joint;
    if (onWay[i]) {
      reversed.insert(after);
      double low, high;
      before.GetDofLimits(low, high);
      // Seen from the other side the motion changes sign, so limits of -10 and 90 become -90 and
      // 10.
      after->SetDofLimits(-high, -low);
      after->SetFrameInParent(before.GetFrameInChild());
      after->SetFrameInChild(before.GetFrameInParent());
      after->SetChildBody(nodes[branches[i].parent]);
    } else {
      after->SetChildBody(nodes[i]);
      nodes[branches[i].parent]->AddJoint(after);
    }
  }
  // Reversed joints hang on their former child. In a chain 0-1-2 re-rooted at 2, node 2 gets the
  // joint to 1, and node 1 the joint to 0.
  for (int i = newRoot; i > 0; i = branches[i].parent) nodes[i]->AddJoint(joints[i]);
  return nodes[newRoot];
}
