#pragma once

#include <array>
#include <functional>
#include <vector>

#include "PolyBoolean3DRegions.h"
#include "QORMathPoint.h"

namespace Poly::Boolean3D {

/// The surface around some of the regions of an arrangement, with its normals pointing out of them.
///
/// The chosen regions and the others fall into parts: each is as large as it can be without crossing the
/// surface. Part 0 is the one that reaches to infinity. A shell is all that lies between two parts.
struct Boundary {
  struct Triangle {
    std::array<int, 3> corners;  ///< positions in `points`
    int shell;
    int piece;
    bool isTurned;  ///< against its piece
  };
  struct Shell {
    int inside, outside;  ///< the parts behind and in front of it
  };
  struct Part {
    bool isInside;
    int outerShell;  ///< -1 for part 0
  };

  std::vector<QORMathPoint> points;
  std::vector<int> origins;  ///< of a point, in the arrangement
  std::vector<Triangle> triangles;
  std::vector<Shell> shells;
  std::vector<Part> parts;
};

/// `isInside` tells the chosen regions by number. Coordinates below `snap` become 0. Triangles that shrink to
/// a line or a point when their corners are rounded are left out.
Boundary MakeBoundary(const QORPolyMeshArrangement& arrangement, const Regions& regions,
                      const std::vector<bool>& isInside, double snap);

/// All pieces as they are, without shells and parts.
Boundary TakeEverything(const QORPolyMeshArrangement& arrangement);

}  // namespace Poly::Boolean3D
