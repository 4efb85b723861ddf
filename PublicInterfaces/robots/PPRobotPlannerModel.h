#pragma once

#include "PPRobotNodeModel.h"

/// A robot as a tree of bodies: where its root stands, and the present value of each joint.
class QOR_EXPORT PPRobotPlannerModel : public QORPolyRefCounted {
 public:
  const QORMathAxis& GetRootPosition() const { return _rootPosition; }
  void SetRootPosition(const QORMathAxis& position) { _rootPosition = position; }
  const zul::SharedPtr<PPRobotNodeModel>& GetRoot() const { return _root; }
  void SetRoot(zul::SharedPtr<PPRobotNodeModel> root) { _root = std::move(root); }
  const std::vector<double>& GetJointDofState() const { return _state; }
  void SetJointDofState(std::vector<double> state) { _state = std::move(state); }

  // The first in depth-first order; null when there is none.
  zul::SharedPtr<PPRobotNodeModel> GetNodeById(int bodyId) const;
  zul::SharedPtr<PPRobotJointModel> GetJointByChildId(int bodyId) const;
  zul::SharedPtr<PPRobotNodeModel> GetParentNodeOfId(int bodyId) const;
  /// All bodies, depth first.
  std::vector<int> GetRobotPartIdList() const;
  /// Those that carry no other.
  std::vector<int> GetRobotLeafPartIdList() const;

 private:
  QORMathAxis _rootPosition;
  zul::SharedPtr<PPRobotNodeModel> _root;
  std::vector<double> _state;  ///< a value for each joint, in the order of its number
};
