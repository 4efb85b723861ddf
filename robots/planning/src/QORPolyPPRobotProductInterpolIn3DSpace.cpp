/*
 * Interpolates between robot configurations so that the end bodies move straight in space, instead
 * of the joints moving evenly. Solve interpolates the placement of each leaf part and asks the
 * robot's inverse kinematics for matching joint values. A single position falls back to joint
 * space when that fails; a whole list can come from a user's operator instead. Clones share the
 * robot and one mutex, which has to be held around Solve because it changes the robot's joint
 * state.
 */
#include "QORPolyPPRobotProductInterpolIn3DSpace.h"

#include <mutex>

#include "QORPolyPPReport.h"
#include "QORPolyPPTopologicalSpaceSO3.h"
#include "QORPolyUniformRandomGenerator.h"

using Position = QORPolyPPPosition;
using Space3D = QORPolyPPRobotProductInterpolIn3DSpace;

// Held in common by a space and its clones, so the total time is reported once, when the last of
// them goes.
struct Space3D::Shared {
  std::recursive_mutex mutex;  ///< a caller's operator may ask the space that asks it
  double seconds = 0;          ///< spent outside joint space
  ~Shared() {
    QORPolyPPReport::Write("~QORPolyPPRobotProductInterpolIn3DSpace() interpolate took ", 1000 * seconds,
                           " ms\n");
  }
};

std::vector<QORPolyPPPositionPtr> Space3D::IUserInterpolationOperator::Interpolate(const Position& a,
                                                                                   const Position& b,
                                                                                   unsigned count) {
  std::vector<QORPolyPPPositionPtr> positions;
  if (count == Uncountable) return positions;
  // Leaves out both ends: a count of 3 gives the times 0.25, 0.5 and 0.75.
  for (unsigned k = 1; k <= count; ++k) positions.push_back(Interpolate(a, b, k / (count + 1.0)));
  return positions;
}

Space3D::QORPolyPPRobotProductInterpolIn3DSpace(Factors factors,
                                                zul::SharedPtr<QORPolyPPConfigurationDistance> distance,
                                                zul::SharedPtr<PPRobot> robot)
    : QORPolyPPRobotProduct(std::move(factors), std::move(distance)),
      _robot(std::move(robot)),
      _shared(std::make_shared<Shared>()) {}

zul::SharedPtr<QORPolyPPCartesianProduct> Space3D::CloneWith(QORPolyUniformRandomGenerator* generator) const {
  Factors factors;
  for (const auto& factor : GetListOfTopoSpaces())
    factors.push_back(generator ? factor->Clone(*generator) : factor->Clone());
  const auto clone = zul::MakeShared<Space3D>(std::move(factors), GetDistance(), _robot);
  clone->SetInterpolation(_inJointSpace, _user);
  // Replaces the state the constructor made, so that the clone locks the same mutex as its source;
  // both use the same robot.
  clone->_shared = _shared;
  return clone;
}

void Space3D::SetInterpolation(bool inJointSpace, zul::SharedPtr<IUserInterpolationOperator> user) {
  _inJointSpace = inJointSpace;
  _user = std::move(user);
}

/// Asks for joint values that bring each end body `t` of its way, moving straight and turning evenly.
PPRobot::PPIKResult_st Space3D::Solve(const Position& a, const Position& b, double t) const {
  const auto model = _robot ? _robot->GetRobotModel() : nullptr;
  if (!model) return {};
  const auto from = _robot->ComputePartTransfo(a.toVector()), to = _robot->ComputePartTransfo(b.toVector());
  QORPolyUniformRandomGenerator unused;
  const QORPolyPPTopologicalSpaceSO3 rotations(unused, QORPolyPPTopologicalSpaceSO3::Quaternion);
  std::vector<PPRobot::PPIKBodyTarget_st> targets;
  for (const int id : model->GetRobotLeafPartIdList()) {
    const auto start = _robot->GetTranfoOfPart(id, from), end = _robot->GetTranfoOfPart(id, to);
    if (!start || !end) return {};
    double first[4], last[4], between[4];
    rotations.Convert(start->GetMatrix(), first);
    rotations.Convert(end->GetMatrix(), last);
    rotations.Interpolate(first, last, t, between);
    QORMath3x3Matrix turn;
    rotations.Convert(between, turn);
    // The origin moves on a straight line: from x = 0 to x = 8, a t of 0.25 gives 2. The axes come
    // from the interpolated quaternion.
    const QORMathPoint origin = QORMathPoint() + ((1 - t) * start->GetVector() + t * end->GetVector());
    targets.push_back({model->GetNodeById(id),
                       -1,
                       origin,
                       {origin, turn.GetColumn(1), turn.GetColumn(2), turn.GetColumn(3)}});
  }
  // Puts the robot back at the start first, so the state left by an earlier solve does not carry
  // over.
  _robot->UpdateJointState(a.toVector());
  return _robot->ComputeDofByInverseKinematic(targets);
}

QORPolyPPPositionPtr Space3D::Interpolate(const Position& a, const Position& b, double t) const {
  if (!_inJointSpace) {
    const std::lock_guard lock(_shared->mutex);
    const PPRobot::PPIKResult_st solution = Solve(a, b, t);
    // A solution with the wrong number of values is treated like none, and joint space takes over
    // below.
    if (solution.status != solution.NoSolution && solution.values.size() == Dimension())
      return CreatePosition(solution.values, true);
  }
  return QORPolyPPRobotProduct::Interpolate(a, b, t);
}

std::vector<QORPolyPPPositionPtr> Space3D::Interpolate(const Position& a, const Position& b,
                                                       unsigned count) const {
  // These positions also serve as the storage that the operator's results are copied into below.
  std::vector<QORPolyPPPositionPtr> positions = QORPolyPPRobotProduct::Interpolate(a, b, count);
  if (_inJointSpace) return positions;

  const std::lock_guard lock(_shared->mutex);
  _shared->seconds += QORPolyPPReport::Seconds([&] {
    if (!_user) {
      for (unsigned k = 1; k <= count; ++k)
        if (Solve(a, b, k / (count + 1.0)).status == PPRobot::PPIKResult_st::NoSolution)
          return QORPolyPPReport::Write("KO tehcnique \n");
      return;
    }
    const std::vector<QORPolyPPPositionPtr> own = _user->Interpolate(a, b, count);
    // The operator may return too few positions, null ones or ones of another dimension. Those
    // places are marked invalid rather than dropped, so index and count still match: with a count
    // of 3 and two results, the third is invalid.
    for (unsigned k = 0; k < count; ++k)
      if (k < own.size() && own[k] && own[k]->Dimension() == Dimension())
        *positions[k] = *own[k];  // a copy, as the operator may keep its own
      else
        positions[k]->SetType(Position::Invalid);
  });
  return positions;
}
