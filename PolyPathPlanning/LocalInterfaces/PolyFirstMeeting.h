#pragma once

#include <functional>
#include <optional>

#include "QORBVHTreeSet.h"

namespace Poly::Planning {

/// How a rigid body moves while time goes from 0 to 1, in a number of equal steps.
struct BodyMotion {
  std::function<QORMathTransformation(double)> place;  ///< of the body's tree at a time
  double length = 0;  ///< no point travels farther; any stretch of time has its share
  /// No point gets farther than this from the straight line between the places where it begins and ends. For
  /// a stretch of time it shrinks with the square of its share.
  double sag = 0;
  int nbSteps = 1;
  double nearMiss = 0;  ///< that may count as a meeting
  /// Set where the body begins inside an object. Triangles that it does not pass from their front are then
  /// not met.
  bool isLeaving = false;
};

/// Finds the step in which a moving body first comes too near to something that stands still. Nothing is too
/// thin for it: all the space that triangles sweep is looked at, not single placements.
///
/// Method: time is halved until in each stretch nothing is as near to the body as it can travel, down to the
/// single steps. In these, an axis has to keep every two triangles apart, of which the moving one stands for
/// the convex hull of its places at the beginning and at the end, widened by the sag.
class FirstMeeting {
 public:
  /// Returns how near the body may come to an object of the scene. Below 0 their triangles may be as deep in
  /// each other. Objects without an answer are left out.
  using GetGap = std::function<std::optional<double>(int id, const QORBVHTree& tree)>;

  FirstMeeting(const QORBVHTreeSet& scene, const QORBVHTree& body, const BodyMotion& motion)
      : _scene(scene), _body(body), _motion(motion) {}

  /// Looks at the steps from `begin` on, and returns the first in which something is met, or `end`. `getGap`
  /// is asked about the objects that come into question; no gap exceeds `largestGap`. All trees hold
  /// triangles, as `HoldsTriangles` tells.
  int Find(const GetGap& getGap, double largestGap, int begin, int end) const;

 private:
  const QORBVHTreeSet& _scene;
  const QORBVHTree& _body;
  const BodyMotion& _motion;
};

/// Returns true if the tree is one over the triangles of a body's faces.
bool HoldsTriangles(const QORBVHTree& tree);

}  // namespace Poly::Planning
