#pragma once

#include <optional>
#include <vector>

#include "PolyBoolean3DBoundary.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyThreadMode.h"

namespace Poly::Boolean3D {

/// Tells what is wrong with a surface after some of its triangles have changed.
class ChangedSurface {
 public:
  /// `changed`: the numbers of those triangles.
  ChangedSurface(const Boundary& boundary, const std::vector<int>& changed, ThreadMode mode);

  /// Lists the changed triangles that have no area, or more in common with another one than a corner or a
  /// side that both have.
  std::vector<int> FindFaulty() const;
  /// Returns true if the middle of a triangle and those of its sides lie within this distance of the surface
  /// where it has changed. `corners`: points of the boundary.
  bool IsNear(const std::array<int, 3>& corners, double distance) const;

 private:
  const ThreadMode _mode;
  std::vector<int> _flat;     ///< changed triangles without area
  std::vector<int> _numbers;  ///< of the triangles in the mesh, which has all others
  MeshArrangement::MeshAccess _mesh;
  std::optional<const MeshArrangement::TriangleTree> _tree;
};

}  // namespace Poly::Boolean3D
