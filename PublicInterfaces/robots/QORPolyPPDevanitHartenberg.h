#pragma once

#include <iosfwd>

#include "PPRobotNodeModel.h"
#include "QORMathTransformation.h"

namespace QORPolyPPRobotServices {

/// The way from one joint frame to the next: a turn `theta` about z and a move `D` along it, then a move `R`
/// along the new x and a turn `alpha` about that.
struct QOR_EXPORT DevanitHartenbergParam {
  double alpha = 0, R = 0, theta = 0, D = 0;
  PPRobotJointModel::DofMovement movement = PPRobotJointModel::Rigid;

  QORMathTransformation ToMatrix() const;
  /// For a matrix of that form; `R` comes out positive.
  static DevanitHartenbergParam FromMatrix(const QORMathTransformation& matrix,
                                           PPRobotJointModel::DofMovement movement);
};
QOR_EXPORT std::ostream& operator<<(std::ostream&, const DevanitHartenbergParam&);

/// Builds robots from Denavit-Hartenberg values and finds the values of robots. All bodies are modelled in
/// the coordinates of the root, where they stand while all joint values are 0; each joint moves about the z
/// of its frame.
struct QOR_EXPORT DevanitHartenbergPPRobotModelConverter {
  struct DevanitHartenbergNode {
    DevanitHartenbergParam parameters;
    std::vector<DevanitHartenbergNode> children;  ///< joints on the body that this one moves
  };

  /// A chain; its bodies are numbered from the root on.
  static zul::SharedPtr<PPRobotNodeModel> BuildRobotModel(const std::vector<DevanitHartenbergParam>& chain,
                                                          int firstBodyId);
  /// A tree of joints on one root, numbered depth first.
  static zul::SharedPtr<PPRobotNodeModel> BuildRobotModel(const std::vector<DevanitHartenbergNode>& joints,
                                                          int firstBodyId);
  /// The values of all joints on a body. Gives the joints that such values cannot describe; they get the
  /// nearest ones.
  static std::vector<zul::SharedPtr<PPRobotJointModel>> FromRobotModel(
      const zul::SharedPtr<PPRobotNodeModel>& root, std::vector<DevanitHartenbergNode>& joints);
};

}  // namespace QORPolyPPRobotServices
