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
  /// Takes the values of a matrix of that form; `R` comes out positive.
  void FromMatrix(const QORMathTransformation& matrix, PPRobotJointModel::DofMovement newMovement);
};
QOR_EXPORT std::ostream& operator<<(std::ostream&, const DevanitHartenbergParam&);

/// Builds robots from Denavit-Hartenberg values and finds the values of robots. All bodies are modelled in
/// the coordinates of the root, where they stand while all joint values are 0.
///
/// **Each joint moves about the z of the frame to which its own values lead.** In the usual tables of robots
/// it is the z before them. For such a table of n joints make n + 1 entries: a first one without lengths and
/// angles, then the n rows; entry i gets the movement of joint i, and the last one is rigid.
struct QOR_EXPORT DevanitHartenbergPPRobotModelConverter {
  struct DevanitHartenbergNode {
    DevanitHartenbergParam parameters;
    std::vector<DevanitHartenbergNode> children;  ///< joints on the body that this one moves
  };

  /// The frame before the first joint: joints move about their first direction, which here is z.
  static constexpr QORMathAxis ReferenceFrame{{0, 0, 0}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}};

  /// Builds a chain, whose bodies are numbered from the root on.
  static zul::SharedPtr<PPRobotNodeModel> BuildRobotModel(const std::vector<DevanitHartenbergParam>& chain,
                                                          int firstBodyId);
  /// Hangs a joint with all that it carries on the parent, and gives that; a null one is made, with the
  /// number `bodyId`. The new bodies get the following numbers, depth first, and `bodyId` ends as the last.
  /// `matrix` is the product of the matrices of all joints before.
  static zul::SharedPtr<PPRobotNodeModel> BuildRobotModel(const DevanitHartenbergNode& joint, int& bodyId,
                                                          zul::SharedPtr<PPRobotNodeModel> parent = {},
                                                          const QORMathTransformation& matrix = {});
  /// Adds the values of all joints on a body to the children of `joint`; `frame` is that of the joint that
  /// carries the body. Gives the joints that such values cannot describe, with a message each; they get the
  /// nearest ones. A joint that was built with an `R` below 0 is among them.
  static std::vector<zul::SharedPtr<PPRobotJointModel>> FromRobotModel(
      DevanitHartenbergNode& joint, const zul::SharedPtr<PPRobotNodeModel>& body,
      const QORMathAxis& frame = ReferenceFrame);
};

}  // namespace QORPolyPPRobotServices
