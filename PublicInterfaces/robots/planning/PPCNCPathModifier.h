#pragma once

#include <vector>

#include "QORPolyPPRobotChecker.h"

/// Reworks a robot's path for a machine that moves one group of axes at a time. Every move that it brings in
/// has passed the checker.
class QOR_EXPORT PPCNCPathModifier {
 public:
  /// Groups of joint numbers, in the order in which they move.
  using Decomposition = std::vector<std::vector<int>>;

  explicit PPCNCPathModifier(const zul::SharedPtr<QORPolyPPRobotChecker>& checker) : _checker(checker) {}

  /// Sets the alternatives for each segment, the preferred one first.
  void SetDecompositionDofGroup(const std::vector<Decomposition>& decompositions) {
    _decompositions = decompositions;
  }
  /// Returns the joints that slide and then those that turn, each kind in one group, or every joint alone.
  static Decomposition TranslationThenRotate(const PPRobot& robot, bool translationsTogether,
                                             bool rotationsTogether);
  /// Returns all orders of the groups, the given one first.
  static std::vector<Decomposition> GetPermutations(const Decomposition& groups);
  static std::vector<int> GetRotationIndexs(const PPRobot& robot);

  /// Replaces each segment by the moves of the first decomposition that is free and arrives. S_FALSE when a
  /// segment has none, or no length; it stays as it is.
  HRESULT Decompose(QORPolyPPPath& path);
  /// Writes the start and the end of each move for one segment. After E_FAIL, these are as far as the last
  /// attempt got.
  HRESULT AdaptLocalSegment(const QORPolyPPPositionPtr& start, const QORPolyPPPositionPtr& end,
                            std::vector<QORPolyPPPositionPtr>& positions);

  /// Makes all turns at once, at the first position where that is free. S_FALSE, and the path as it was, when
  /// there is none or nothing turns; E_FAIL for an empty path.
  HRESULT ConcentrateRotation(QORPolyPPPath& path);
  /// Lets a joint reach its next value one position earlier wherever that is free. S_FALSE when there is no
  /// such joint; E_FAIL for an empty path.
  HRESULT RemoveUseLessDofMovement(QORPolyPPPath& path, unsigned dof);
  /// Takes full turns out of inner positions that a joint reaches by more than half a turn, where limits and
  /// obstacles allow it. S_FALSE for an empty path.
  HRESULT MinimizeRotationAngles(QORPolyPPPath& path);

 private:
  bool IsFree(const QORPolyPPPosition& from, const QORPolyPPPositionPtr& to);
  bool TryDecomposition(const Decomposition& groups, const QORPolyPPPosition& end,
                        std::vector<QORPolyPPPositionPtr>& positions);
  void TryValue(QORPolyPPPath& path, int last, int dof, double value);

  std::vector<Decomposition> _decompositions;
  zul::SharedPtr<QORPolyPPRobotChecker> _checker;
};
