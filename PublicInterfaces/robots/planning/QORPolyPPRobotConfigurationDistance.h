#pragma once

#include <vector>

#include "PPRobot.h"
#include "QORPolyPPConfigurationDistance.h"

/// The distance between two configurations of a robot: the largest displacement of a corner of a body's box.
/// The boxes are those that the bodies have when it is made.
class QOR_EXPORT QORPolyPPRobotConfigurationDistance : public QORPolyPPConfigurationDistance {
 public:
  explicit QORPolyPPRobotConfigurationDistance(zul::SharedPtr<PPRobot> robot);

  HRESULT SquareDistance(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double& square) override;
  /// Writes the sum of each joint's change times the reach of what it carries, along the worst chain. A joint
  /// that turns a full circle displaces nothing, but travels.
  HRESULT TravelLength(const QORPolyPPPosition& a, const QORPolyPPPosition& b, double& length) const override;
  /// Writes two corners of each body at the end of a chain.
  void GetImage(const QORPolyPPPosition& position, double* image) const override;
  unsigned GetImageDimension() const override { return static_cast<unsigned>(6 * _tips.size()); }

  /// How far the points of a part get on the way from one configuration to another.
  struct Travel {
    double length = 0;  ///< of no point's way is exceeded
    double sag = 0;     ///< no point gets farther from the straight line between its ends
  };
  /// Returns that for each part, in the order of the model's list of parts. With `base`, the number of a part
  /// in that list, it is told as seen from there.
  std::vector<Travel> GetTravels(const QORPolyPPPosition& a, const QORPolyPPPosition& b, int base = -1) const;

 private:
  /// A body with the joint that carries it, which the root has not.
  struct Link {
    int parent;       ///< -1 for the root
    double radius;    ///< how far the body reaches from its joint
    double toParent;  ///< from the joint to that of the parent when that one has not slid
    PPRobotJointModel::DofMovement movement;
  };

  zul::SharedPtr<PPRobot> _robot;
  std::vector<std::vector<QORMathPoint>> _samples;  ///< of each part, in its own coordinates
  std::vector<Link> _links;                         ///< joint i carries number i + 1
  std::vector<int> _linkOfPart;
  std::vector<int> _tips;  ///< numbers of samples
};
