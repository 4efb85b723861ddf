#pragma once

#include <optional>

#include "PPRobotPlannerModel.h"
#include "QORMathTransformation.h"

class QORBVHTreeSet;

/// A robot model together with the trees of its bodies: says where each body is for given joint values, and
/// moves the trees there. Joints are numbered depth first; each has a value, rigid ones too, where it has no
/// effect. Give the model again after joints or bodies were added or removed. Copies share model and trees.
class QOR_EXPORT PPRobot : public QORPolyRefCounted {
 public:
  /// Both may be null. The tree set is not owned.
  explicit PPRobot(zul::SharedPtr<PPRobotPlannerModel> model = {}, QORBVHTreeSet* bodies = nullptr);
  /// Returns a robot with the same model and other trees.
  virtual zul::SharedPtr<PPRobot> Clone(QORBVHTreeSet* bodies) const;

  virtual void SetBodyReps(QORBVHTreeSet* bodies) { _bodies = bodies; }
  virtual QORBVHTreeSet* GetBodyReps() const { return _bodies; }
  /// Sets the model. One without any joint values gets a 0 for each joint.
  virtual void SetRobotModel(zul::SharedPtr<PPRobotPlannerModel> model);
  virtual zul::SharedPtr<PPRobotPlannerModel> GetRobotModel() const { return _model; }

  /// Returns how many joint values the model's state holds, which is how many all operations below expect.
  virtual int GetNbDof() const;
  /// Returns the joints that move, in the order of their numbers.
  virtual std::vector<zul::SharedPtr<PPRobotJointModel>> GetCommendableJoint() const;
  /// These pair numbers and joints. If there is a model, they also pair -1 with null.
  virtual std::map<int, PPRobotJointModel*> GetDofToJointMapping() const;
  virtual std::map<PPRobotJointModel*, int> GetJointToDofMapping() const;
  /// Returns, for each body id, where the first body of that id stands in the answer of `ComputePartTransfo`.
  virtual std::map<int, int> GetPartIdToIndexTransfo() const { return _partIndices; }

  struct StateValidity {
    bool valid = false;        ///< there is exactly one value for each joint, and none is outside
    std::vector<int> outside;  ///< numbers of the joints whose value is outside the limits
  };
  /// Checks joint values. They may exceed the limits by a tolerance, in lengths and in radians; those beyond
  /// get a message each.
  virtual StateValidity IsValidState(const std::vector<double>& values, double tolerance,
                                     double rotationTolerance) const;

  /// Moves the trees; the model's own state stays. False, and nothing moves, for values that
  /// `ComputePartTransfo` refuses.
  virtual bool UpdateJointState(const std::vector<double>& values);
  /// Returns the placement of each body, in the order of the model's list of parts. The answer is empty
  /// unless the values are finite, as many as `GetNbDof` says and enough for all joints, and every joint's
  /// frame in its child has a volume.
  virtual std::vector<QORMathTransformation> ComputePartTransfo(const std::vector<double>& values) const;
  /// Returns the placement of one body, or nothing for a number that is no part.
  virtual std::optional<QORMathTransformation> GetTranfoOfPart(
      int bodyId, const std::vector<QORMathTransformation>& placements) const;

  /// Where a frame of a body is to go.
  struct PPIKBodyTarget_st {
    zul::SharedPtr<PPRobotNodeModel> node;
    int frameIndex = -1;  ///< of an attached frame; -1: the body's own
    QORMathPoint point;
    QORMathAxis axis;
  };
  struct PPIKResult_st {
    static constexpr int NoSolution = 2, NotProvided = 3;
    int status = NotProvided;
    std::vector<double> values;  ///< of the joints
  };
  // These find joint values that bring bodies to targets. Only a derived robot can know them.
  virtual PPIKResult_st ComputeDofByInverseKinematic(const std::vector<PPIKBodyTarget_st>& /*targets*/) {
    return {};
  }
  virtual PPIKResult_st ComputeDofByInverseKinematic(const QORMathPoint& /*target*/, const PPRobotNodeModel&,
                                                     int /*frameIndex*/) {
    return {};
  }
  virtual PPIKResult_st ComputeDofByInverseKinematic(const QORMathAxis& /*target*/, const PPRobotNodeModel&,
                                                     int /*frameIndex*/) {
    return {};
  }

 private:
  int GetNbJoints() const { return _branches.empty() ? 0 : static_cast<int>(_branches.size()) - 1; }
  PPRobotJointModel* GetJoint(int dof) const { return _branches[dof + 1].joint.get(); }

  zul::SharedPtr<PPRobotPlannerModel> _model;
  QORBVHTreeSet* _bodies;
  std::vector<PPRobotNodeModel::Branch> _branches;  ///< of the model
  std::vector<int> _partIds;                        ///< of the bodies, depth first
  std::map<int, int> _partIndices;
};
