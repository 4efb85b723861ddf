#pragma once

#include <array>
#include <utility>
#include <vector>

#include "PolyThreadMode.h"
#include "QORMathPoint.h"

class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

class Propagator;

/// The surface around some of the regions of an arrangement, with its normals pointing out of them.
///
/// The chosen regions and the others fall into parts: each is as large as it can be without crossing the
/// surface. Part 0 is the one that reaches to infinity. A shell is all that lies between two parts, so solids
/// that only touch have one each.
struct Boundary {
  struct Triangle {
    std::array<int, 3> corners;  ///< positions in `points`; until there are any, points of the arrangement
    int shell;
    int piece;
    bool isTurned;  ///< against its piece

    /// Two corners are one point: the triangle does not count any more.
    bool IsGone() const {
      return corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0];
    }
  };
  struct Shell {
    int inside, outside;  ///< the parts behind and in front of it
  };
  struct Part {
    bool isInside;
    int outerShell;  ///< -1 for part 0
  };

  std::vector<QORMathPoint> points;  ///< no two equal
  std::vector<int> origins;          ///< of a point, in the arrangement; ascending
  std::vector<Triangle> triangles;
  std::vector<Shell> shells;
  std::vector<Part> parts;
};

/// The pieces between the chosen regions, which `isInside` tells by number, and the others. No points yet.
Boundary ApplyClassification(const QORPolyMeshArrangement& arrangement, const Propagator& propagator,
                             const std::vector<bool>& isInside, ThreadMode mode);
/// All pieces as they are, without shells and parts. No points yet.
Boundary TakeEverything(const QORPolyMeshArrangement& arrangement);

/// Makes one shell of each pair, and one part of those on the same side of them.
void JoinShells(Boundary& boundary, const std::vector<std::pair<int, int>>& pairs);

/// Gives the corners their positions in doubles; coordinates below `snap` become 0. Corners that come to lie
/// at one position become one point.
void AddVerticesWithCoords(Boundary& boundary, const QORPolyMeshArrangement& arrangement, double snap,
                           ThreadMode mode);

}  // namespace Poly::Boolean3D
