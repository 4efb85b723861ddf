#pragma once

#include <memory>

#include "PPRobot.h"
#include "QORPolyPPRobotProduct.h"

class JUVSysJSONValue;

/// The space of a robot checker. It goes from one configuration to another straight in the joint values or,
/// on request, as the caller's operator or the robot's inverse kinematics say.
class QOR_EXPORT QORPolyPPRobotProductInterpolIn3DSpace : public QORPolyPPRobotProduct {
 public:
  /// The caller's own way between two configurations. Threads take turns to ask it.
  class QOR_EXPORT IUserInterpolationOperator : public QORPolyRefCounted {
   public:
    virtual QORPolyPPPositionPtr Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                             double t) = 0;
    /// Returns so many configurations between the two. Unless overridden, it takes them evenly by the form
    /// above.
    virtual std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& a,
                                                          const QORPolyPPPosition& b, unsigned count);
    /// Its description in a scenario file.
    virtual void ToJson(JUVSysJSONValue&, int) {}
  };

  QORPolyPPRobotProductInterpolIn3DSpace(Factors factors,
                                         zul::SharedPtr<QORPolyPPConfigurationDistance> distance,
                                         zul::SharedPtr<PPRobot> robot);
  zul::SharedPtr<QORPolyPPCartesianProduct> Clone(QORPolyUniformRandomGenerator& generator) const override {
    return CloneWith(&generator);
  }
  zul::SharedPtr<QORPolyPPCartesianProduct> Clone() const override { return CloneWith(nullptr); }

  /// Returns true in joint space. A derived class may go any way.
  bool GoesStraight() const override {
    return _inJointSpace && typeid(*this) == typeid(QORPolyPPRobotProductInterpolIn3DSpace);
  }
  void SetInterpolation(bool inJointSpace, zul::SharedPtr<IUserInterpolationOperator> user);

  using QORPolyPPRobotProduct::Interpolate;
  /// Returns the configuration at `t` of the way. Outside joint space the robot's inverse kinematics says
  /// where that is. Where it gives no values, and in joint space, the way is straight in the joint values.
  QORPolyPPPositionPtr Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                   double t) const override;
  /// Outside joint space, returns the configurations of the caller's operator, with `Invalid` ones for any
  /// that it does not give.
  std::vector<QORPolyPPPositionPtr> Interpolate(const QORPolyPPPosition& a, const QORPolyPPPosition& b,
                                                unsigned count) const override;

 private:
  struct Shared;
  zul::SharedPtr<QORPolyPPCartesianProduct> CloneWith(QORPolyUniformRandomGenerator* generator) const;
  PPRobot::PPIKResult_st Solve(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double t) const;

  bool _inJointSpace = true;
  zul::SharedPtr<IUserInterpolationOperator> _user;
  zul::SharedPtr<PPRobot> _robot;
  std::shared_ptr<Shared> _shared;  ///< with the clones, which ask the same robot
};
