#pragma once

#include <array>
#include <vector>

#include "PolyWindingPair.h"
#include "QORMathPoint.h"

namespace Poly::MeshArrangement {

/// The triangles whose arrangement is wanted, in flat arrays. Points and triangles count from 0 in here and
/// in everything that is made of them.
struct MeshAccess {
  std::vector<QORMathPoint> points;  ///< finite, no two equal
  std::vector<std::array<int, 3>> corners;
  std::vector<WindingPair> multiplicities;
  /// Whether pieces stay on which the multiplicities add up to 0.
  bool keepsCancelled = false;
  /// Whether the arrangement tells where its parts come from.
  bool keepsFiliation = false;

  int Size() const { return static_cast<int>(corners.size()); }
  const QORMathPoint& Corner(int triangle, int corner) const { return points[corners[triangle][corner]]; }
};

}  // namespace Poly::MeshArrangement
