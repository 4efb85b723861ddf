#pragma once

#include "PolyMeshArrays.h"
#include "PolyOwnFrame.h"

namespace Poly::Builders {

/// A mesh in a frame of its own, numbered by where its points lie along a curve that fills the space there.
/// Whatever order and place it had, the outcome is the same, and neighbours are close in memory.
struct PolySortedMesh {
  /// Vertices are replaced by their `points`, which differ in position.
  PolySortedMesh(const QORIPolyMesh& mesh, std::span<const int> points);

  PolyOwnFrame frame;
  std::vector<QORMathPoint> positions;  ///< of the points that have triangles, in that frame; from 1
  Poly::TriangleList corners;           ///< from 0, ascending; each triangle begins with its lowest point
  std::vector<int> triangles;           ///< their numbers in the mesh
};

}  // namespace Poly::Builders
