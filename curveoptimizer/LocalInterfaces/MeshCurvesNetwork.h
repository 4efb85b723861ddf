#pragma once

#include <vector>

#include "MeshCurvesCurves.h"
#include "MeshCurvesWalker.h"

namespace Poly::MeshCurves {

/// What curves on a mesh look like when they have nothing in common but the ends of their pieces. The
/// splitter needs that: it intersects a wire with the mesh, but not with itself.
struct Network {
  /// A part of a curve that ends elsewhere than it starts. What several curves share, or one runs along
  /// again, belongs to the first.
  struct Piece {
    std::size_t curve;
    bool isReversed;          ///< against its curve, so that pieces which meet without others run one way
    std::vector<int> places;  ///< by their indices
  };
  Points places;
  std::vector<Piece> pieces;
};

/// Each bar of a curve has to lie in one triangle, and a closed curve has to repeat its first point at its
/// end. Points within the resolution of each other count as one place.
Network MakeNetwork(const Walker& walker, const std::vector<Points>& curves, double resolution);

}  // namespace Poly::MeshCurves
