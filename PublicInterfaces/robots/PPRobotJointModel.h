#pragma once

#include "QORMathAxis.h"
#include "QORMathTransformation.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

class PPRobotNodeModel;

/// Joins a body of a robot to the next one. The joint has a frame that both bodies know; it turns the child
/// about the first direction of that frame, or moves it along. At value 0 the two views of the frame
/// coincide.
class QOR_EXPORT PPRobotJointModel : public QORPolyRefCounted {
 public:
  enum DofMovement : int { Rigid = 0, Rotation = 1, Translation = 2 };

  PPRobotJointModel();
  /// Copies share the child.
  PPRobotJointModel(const PPRobotJointModel&);
  PPRobotJointModel(PPRobotJointModel&&) noexcept;
  PPRobotJointModel& operator=(const PPRobotJointModel&);
  PPRobotJointModel& operator=(PPRobotJointModel&&) noexcept;
  ~PPRobotJointModel() override;

  const QORMathAxis& GetFrameInParent() const { return _frameInParent; }
  void SetFrameInParent(const QORMathAxis& frame);
  const QORMathAxis& GetFrameInChild() const { return _frameInChild; }
  void SetFrameInChild(const QORMathAxis& frame);
  DofMovement GetMovement() const { return _movement; }
  void SetMovement(DofMovement movement) { _movement = movement; }
  /// Writes the limits, in radians or lengths.
  void GetDofLimits(double& low, double& high) const { low = _low, high = _high; }
  void SetDofLimits(double low, double high) { _low = low, _high = high; }
  /// Writes where the child stands in the parent's frame when the joint has this value. Fails if the frame in
  /// the child is flat.
  HRESULT PlaceChild(double value, QORMathTransformation& placement) const;
  const zul::SharedPtr<PPRobotNodeModel>& GetChildBody() const { return _child; }
  void SetChildBody(zul::SharedPtr<PPRobotNodeModel> child);
  /// Returns a copy of the joint and of everything that it carries.
  zul::SharedPtr<PPRobotJointModel> Clone() const;

 private:
  QORMathAxis _frameInParent, _frameInChild;
  QORMathTransformation _toParent, _fromChild;  ///< to and from the joint's frame
  HRESULT _canLeaveChild = S_OK;                ///< a failure if `_fromChild` does not exist
  DofMovement _movement = Translation;
  double _low = -6.283, _high = 6.283;
  zul::SharedPtr<PPRobotNodeModel> _child;  ///< null only while the robot is being built
};
