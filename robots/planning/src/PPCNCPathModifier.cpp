/*
 * Rewrites the path of a robot so that groups of joints move one after the other, and takes
 * needless joint movement out of it. A decomposition is an ordered list of groups of dof numbers,
 * and the stored decompositions are tried in turn on a segment. New positions enter the path only
 * after IsFree has passed the segments they create, so without a checker the path stays as it is.
 * Positions in a path count from 1, dofs index the coordinates of a position.
 */
#include "PPCNCPathModifier.h"

#include <cmath>

#include "QORMathConstants.h"
#include "QORPolyPPReport.h"

using Decomposition = PPCNCPathModifier::Decomposition;
using QORPolyPPReport::Write;

namespace {

std::vector<int> GetJoints(const PPRobot& robot, PPRobotJointModel::DofMovement movement) {
  std::vector<int> dofs;
  for (const auto& [dof, joint] : robot.GetDofToJointMapping())
    if (joint && joint->GetMovement() == movement) dofs.push_back(dof);
  return dofs;
}

// Puts each remaining group at this depth in turn and recurses on the rest; the second swap
// restores the order for the next choice. Groups A, B, C give ABC, ACB, BAC, BCA, CBA, CAB. An
// empty list gives no order at all.
void Permute(Decomposition groups, size_t depth, std::vector<Decomposition>& orders) {
  if (depth + 1 == groups.size()) return orders.push_back(groups);
  for (size_t i = depth; i < groups.size(); ++i) {
    std::swap(groups[depth], groups[i]);
    Permute(groups, depth + 1, orders);
    std::swap(groups[depth], groups[i]);
  }
}

/// A copy with the source's values for these joints, as far as it has them.
QORPolyPPPositionPtr With(const QORPolyPPPosition& position, const std::vector<int>& dofs,
                          const QORPolyPPPosition& source) {
  const auto copy = zul::MakeShared<QORPolyPPPosition>(position);
  for (const unsigned dof : dofs)
    if (dof < position.Dimension() && dof < source.Dimension()) (*copy)[dof] = source[dof];
  return copy;
}

}  // namespace

Decomposition PPCNCPathModifier::TranslationThenRotate(const PPRobot& robot, bool translationsTogether,
                                                       bool rotationsTogether) {
  Decomposition groups;
  // Dofs 0, 1, 2 taken together and 3, 4 taken singly become {0,1,2}, {3}, {4}. A robot without
  // joints of one kind adds no empty group.
  const auto add = [&](const std::vector<int>& dofs, bool together) {
    if (together && !dofs.empty()) return groups.push_back(dofs);
    for (const int dof : dofs) groups.push_back({dof});
  };
  add(GetJoints(robot, PPRobotJointModel::Translation), translationsTogether);
  add(GetRotationIndexs(robot), rotationsTogether);
  return groups;
}

std::vector<Decomposition> PPCNCPathModifier::GetPermutations(const Decomposition& groups) {
  std::vector<Decomposition> orders;
  Permute(groups, 0, orders);
  return orders;
}

std::vector<int> PPCNCPathModifier::GetRotationIndexs(const PPRobot& robot) {
  return GetJoints(robot, PPRobotJointModel::Rotation);
}

// The segment counts as free if the last valid position is the very object `to`, not just one with
// equal values. Without a checker lastValid stays null, so a real position is refused.
bool PPCNCPathModifier::IsFree(const QORPolyPPPosition& from, const QORPolyPPPositionPtr& to) {
  QORPolyPPPositionPtr lastValid;
  if (_checker) _checker->TestConfigurations(from, to, lastValid, true);
  return lastValid == to;
}

// Expects the start as the last entry of `positions` and appends one position per group that
// moves. From (0,0) to (5,2) with groups {0}, {1} this gives (0,0), (5,0), (5,2). After a refusal
// the entries made so far remain.
bool PPCNCPathModifier::TryDecomposition(const Decomposition& groups, const QORPolyPPPosition& end,
                                         std::vector<QORPolyPPPositionPtr>& positions) {
  for (const std::vector<int>& group : groups) {
    const QORPolyPPPosition& current = *positions.back();
    const std::vector<double> values = With(current, group, end)->toVector();
    // A group that already has its end values would add a move of no length.
    if (values == current.toVector()) continue;
    const QORPolyPPPositionPtr next = current.GetSpace().CreatePosition(values, true);
    if (!IsFree(current, next)) return false;
    positions.push_back(next);
  }
  // Joints that no group names would be left to a move that nobody has tested.
  return positions.back()->toVector() == end.toVector();
}

HRESULT PPCNCPathModifier::AdaptLocalSegment(const QORPolyPPPositionPtr& start,
                                             const QORPolyPPPositionPtr& end,
                                             std::vector<QORPolyPPPositionPtr>& positions) {
  positions.clear();
  for (size_t i = 0; start && end && i < _decompositions.size(); ++i) {
    // Starts afresh, because a refused decomposition leaves its partial moves behind. The first
    // free decomposition wins, whatever its length.
    positions = {start};
    const bool isFree = TryDecomposition(_decompositions[i], *end, positions);
    Write(isFree ? "segment decompose with decomposition number ["
                 : "segment cannot decompose with decomposition number [",
          i, "]\n");
    if (isFree) return S_OK;
  }
  Write("segment cannot be decompose \n");
  return E_FAIL;
}

HRESULT PPCNCPathModifier::Decompose(QORPolyPPPath& path) {
  HRESULT result = S_OK;
  std::vector<QORPolyPPPositionPtr> positions;
  // Only the inner positions are inserted, as both ends are in the path already. With one inner
  // position at i = 1 it goes in at 2, and the loop moves on to the old end, now at 3. A segment
  // that cannot be split, or whose ends are equal, stays as it is and turns the result into
  // S_FALSE.
  for (int i = 1; i < path.Size(); ++i)
    if (FAILED(AdaptLocalSegment(path[i], path[i + 1], positions)) || positions.size() < 2)
      result = S_FALSE;
    else
      for (size_t k = 1; k + 1 < positions.size(); ++k) path.Insert(positions[k], ++i);
  return result;
}

HRESULT PPCNCPathModifier::ConcentrateRotation(QORPolyPPPath& path) {
  if (path.Size() < 1 || !_checker || !_checker->GetRobot()) return E_FAIL;
  const std::vector<int> dofs = GetRotationIndexs(*_checker->GetRobot());
  const QORPolyPPPosition &first = *path[1], &last = *path[path.Size()];
  if (With(first, dofs, last)->toVector() == first.toVector()) return S_FALSE;
  // Position `turn` goes in twice, once with the first rotations and once with the last, so the
  // whole rotation happens there on the spot. For three positions and turn 2 the candidate is 1
  // and 2 with the first values, then 2 and 3 with the last. The earliest turn whose segments are
  // all free is taken.
  for (int turn = 1; turn <= path.Size(); ++turn) {
    QORPolyPPPath candidate;
    for (int i = 1; i <= turn; ++i) candidate.Append(With(*path[i], dofs, first));
    for (int i = turn; i <= path.Size(); ++i) candidate.Append(With(*path[i], dofs, last));
    int reached = 1;
    while (reached < candidate.Size() && IsFree(*candidate[reached], candidate[reached + 1])) ++reached;
    if (reached < candidate.Size()) continue;
    path = candidate;
    return S_OK;
  }
  return S_FALSE;
}

/// Gives the position before `last` that value for a joint, if both of its segments are free then.
void PPCNCPathModifier::TryValue(QORPolyPPPath& path, int last, int dof, double value) {
  // The trial is made on a copy, so a refused value leaves the path untouched. `last` has to be 3
  // or more for both segments to exist.
  const auto middle = zul::MakeShared<QORPolyPPPosition>(*path[last - 1]);
  (*middle)[dof] = value;
  if (!IsFree(*path[last - 2], middle) || !IsFree(*middle, path[last])) return;
  *path[last - 1] = *middle;
  Write("Removing dof movement[", dof, "] between [", last - 2, ",", last, "]  (", (*path[last - 2])[dof],
        " -- ", value, " -- ", (*path[last])[dof], ")\n");
}

HRESULT PPCNCPathModifier::RemoveUseLessDofMovement(QORPolyPPPath& path, unsigned dof) {
  if (path.Size() < 1) return E_FAIL;
  if (dof >= path[1]->Dimension()) return S_FALSE;
  // Pulls a joint's value one position forward where it can. Values 0, 5, 0 become 0, 0, 0, and 0,
  // 1, 2 become 0, 2, 2. Each step sees what the one before it changed; the first and last
  // positions keep their values.
  for (int i = 3; i <= path.Size(); ++i) {
    const double value = (*path[i])[dof];
    if ((*path[i - 2])[dof] != value || (*path[i - 1])[dof] != value) TryValue(path, i, dof, value);
  }
  return S_OK;
}

HRESULT PPCNCPathModifier::MinimizeRotationAngles(QORPolyPPPath& path) {
  if (path.Size() < 1 || !_checker || !_checker->GetRobot()) return S_FALSE;
  for (const auto& [dof, joint] : _checker->GetRobot()->GetDofToJointMapping()) {
    if (!joint || joint->GetMovement() != PPRobotJointModel::Rotation ||
        dof >= static_cast<int>(path[1]->Dimension()))
      continue;
    double low, high;
    joint->GetDofLimits(low, high);
    for (int i = 3; i <= path.Size(); ++i) {
      const double before = (*path[i - 2])[dof], turn = (*path[i - 1])[dof] - before;
      // The remainder lies between minus and plus half a turn. From 0 to 3/2 pi the turn is too
      // long, so the joint goes to -1/2 pi instead, provided that this is strictly inside its
      // limits.
      const double nearest = before + std::remainder(turn, QOR2PI);
      if (std::abs(turn) > QORPI && low < nearest && nearest < high) TryValue(path, i, dof, nearest);
    }
  }
  return S_OK;
}
