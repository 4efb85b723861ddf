#pragma once

#include <map>
#include <string>
#include <vector>

#include "PPRobotJointModel.h"

/// A rigid body of a robot, with the joints to the bodies that it carries and frames that are fixed to it,
/// such as that of a tool.
class QOR_EXPORT PPRobotNodeModel : public QORPolyRefCounted {
 public:
  PPRobotNodeModel() = default;
  /// Copies share the joints.
  PPRobotNodeModel(const PPRobotNodeModel&) = default;
  PPRobotNodeModel(PPRobotNodeModel&&) = default;
  PPRobotNodeModel& operator=(const PPRobotNodeModel&) = default;
  PPRobotNodeModel& operator=(PPRobotNodeModel&&) = default;
  ~PPRobotNodeModel() override;

  /// Returns the number of the body's tree in the robot's tree set.
  int GetBodyId() const { return _bodyId; }
  void SetBodyId(int id) { _bodyId = id; }

  /// Gives its index. Null is no joint: it gives -1 here, and `SetJoints` leaves it out.
  int AddJoint(zul::SharedPtr<PPRobotJointModel> joint);
  int GetNbJoints() const { return static_cast<int>(_joints.size()); }
  /// Returns a joint by its index, counted from 0, or null if there is none.
  zul::SharedPtr<PPRobotJointModel> GetJoint(int index) const;
  const std::vector<zul::SharedPtr<PPRobotJointModel>>& GetJoints() const { return _joints; }
  void SetJoints(std::vector<zul::SharedPtr<PPRobotJointModel>> joints);

  /// Attaches a frame, given in the coordinates of this body, and returns its index.
  int AddAttachedFrames(const QORMathAxis& frame);
  const std::vector<QORMathAxis>& GetAttachedFrames() const { return _frames; }
  void SetAttachedFrames(std::vector<QORMathAxis> frames) { _frames = std::move(frames); }
  const std::map<int, std::string>& GetAttachedFramesNames() const { return _frameNames; }
  void SetAttachedFramesNames(std::map<int, std::string> names) { _frameNames = std::move(names); }
  void SetAttachedFrameName(int index, std::string name) { _frameNames[index] = std::move(name); }

  /// Returns a copy of the body and of everything that it carries, without the names of the frames.
  zul::SharedPtr<PPRobotNodeModel> Clone() const;

  /// A body and how it hangs on another one.
  struct Branch {
    zul::SharedPtr<PPRobotJointModel> joint;  ///< that carries it; null for the first
    zul::SharedPtr<PPRobotNodeModel> node;    ///< null for a joint without a child
    int parent;                               ///< index of the body that carries it; -1 for the first
  };
  /// Returns a body and everything that it carries, depth first, the joints in their order. This order
  /// numbers the joints: that of branch i has the number i - 1. A joint that leads back to a body that
  /// carries it counts as one without a child.
  static std::vector<Branch> GetBranches(const zul::SharedPtr<PPRobotNodeModel>& root);

 private:
  int _bodyId = 0;
  std::vector<zul::SharedPtr<PPRobotJointModel>> _joints;
  std::vector<QORMathAxis> _frames;
  std::map<int, std::string> _frameNames;  ///< by index of the frame
};
