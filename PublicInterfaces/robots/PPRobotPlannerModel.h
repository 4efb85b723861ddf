#pragma once

#include "PPRobotNodeModel.h"

/// A robot as a tree of bodies: where its root stands, and the present value of each joint.
class QOR_EXPORT PPRobotPlannerModel : public QORPolyRefCounted {
 public:
  class QOR_EXPORT Visitor {
   public:
    virtual ~Visitor() = default;
    /// Returns false to end the whole walk.
    virtual bool visit(PPRobotJointModel&) { return true; }
    /// Returns false to leave out what the body carries.
    virtual bool visit(PPRobotNodeModel&) { return true; }
  };
  /// Walks depth first over a body and everything that it carries, a joint before its child. False when a
  /// joint ended the walk.
  static bool VisitFrom(Visitor& visitor, const zul::SharedPtr<PPRobotNodeModel>& node);

  const QORMathAxis& GetRootPosition() const { return _rootPosition; }
  void SetRootPosition(const QORMathAxis& position) { _rootPosition = position; }
  const zul::SharedPtr<PPRobotNodeModel>& GetRoot() const { return _root; }
  void SetRoot(zul::SharedPtr<PPRobotNodeModel> root) { _root = std::move(root); }
  const std::vector<double>& GetJointDofState() const { return _state; }
  void SetJointDofState(std::vector<double> state) { _state = std::move(state); }

  // These return the first one in depth-first order, or null if there is none.
  zul::SharedPtr<PPRobotNodeModel> GetNodeById(int bodyId) const;
  zul::SharedPtr<PPRobotJointModel> GetJointByChildId(int bodyId) const;
  zul::SharedPtr<PPRobotNodeModel> GetParentNodeOfId(int bodyId) const;
  /// Returns the ids of all bodies, depth first.
  std::vector<int> GetRobotPartIdList() const;
  /// Returns the ids of those bodies that carry no other.
  std::vector<int> GetRobotLeafPartIdList() const;

 private:
  QORMathAxis _rootPosition;
  zul::SharedPtr<PPRobotNodeModel> _root;
  std::vector<double> _state;  ///< a value for each joint, in the order of its number
};
