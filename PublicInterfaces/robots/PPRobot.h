#pragma once

#include <optional>

#include "PPRobotPlannerModel.h"
#include "QORMathTransformation.h"

class QORBVHTreeSet;

/// A robot model together with the trees of its bodies: says where each body is for given joint values, and
/// moves the trees there. Every joint has a value, rigid ones too, where it has no effect. The model must not
/// be rebuilt below it; give it again after a change.
class QOR_EXPORT PPRobot : public QORPolyRefCounted {
 public:
  /// Both may be null. The tree set is not owned.
  explicit PPRobot(zul::SharedPtr<PPRobotPlannerModel> model = {}, QORBVHTreeSet* bodies = nullptr);
  /// The same model with other trees.
  virtual zul::SharedPtr<PPRobot> Clone(QORBVHTreeSet* bodies) const;

  void SetBodyReps(QORBVHTreeSet* bodies) { _bodies = bodies; }
  QORBVHTreeSet* GetBodyReps() const { return _bodies; }
  void SetRobotModel(zul::SharedPtr<PPRobotPlannerModel> model);
  const zul::SharedPtr<PPRobotPlannerModel>& GetRobotModel() const { return _model; }

  /// Number of joints.
  int GetNbDof() const { return static_cast<int>(_branches.size()) - (_branches.empty() ? 0 : 1); }
  /// Null for a number that is none.
  zul::SharedPtr<PPRobotJointModel> GetJointOfDof(int dof) const;
  /// The number of each joint.
  std::map<const PPRobotJointModel*, int> GetJointToDofMapping() const;
  /// The joints that move, in the order of their numbers.
  std::vector<zul::SharedPtr<PPRobotJointModel>> GetCommendableJoint() const;

  struct StateValidity {
    bool valid = false;
    std::vector<int> outside;  ///< numbers of the joints whose value is outside the limits
  };
  /// Values may exceed the limits by a tolerance, in lengths and in radians.
  virtual StateValidity IsValidState(const std::vector<double>& values, double tolerance,
                                     double rotationTolerance) const;

  /// The placement of each body, in the order of the model's list of parts. Empty unless there is a value for
  /// each joint.
  virtual std::vector<QORMathTransformation> ComputePartTransfo(const std::vector<double>& values) const;
  /// That of one body; none for a number that is no part.
  std::optional<QORMathTransformation> GetTranfoOfPart(
      int bodyId, const std::vector<QORMathTransformation>& placements) const;
  /// Moves the trees; the model's own state stays. False unless there is a value for each joint.
  virtual bool UpdateJointState(const std::vector<double>& values);

 private:
  zul::SharedPtr<PPRobotPlannerModel> _model;
  QORBVHTreeSet* _bodies;
  std::vector<PPRobotNodeModel::Branch> _branches;  ///< of the model
  std::vector<int> _partIds;                        ///< of the bodies
};
