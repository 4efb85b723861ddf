#pragma once

#include "PolyMeshArrays.h"

namespace Poly::Builders {

/// A mesh numbered by where its points lie, along a curve that fills its box. Whatever order it had, the
/// outcome is the same, and neighbours are close in memory.
struct PolySortedMesh {
  /// Vertices are replaced by their `points`, which differ in position.
  PolySortedMesh(const QORIPolyMesh& mesh, std::span<const int> points);

  std::vector<QORMathPoint> positions;  ///< of the points that have triangles, from 1
  Poly::Corners corners;                ///< from 0, ascending; each triangle begins with its lowest point
  std::vector<int> triangles;           ///< their numbers in the mesh
};

}  // namespace Poly::Builders
