#pragma once

#include "PolyMeshElement32.h"

namespace Poly {

/// A point told by the two elements of a mesh that meet in it.
struct MeshIntersection64 {
  MeshElement32 first, second;

  /// -1, 0 or +1: by the first element, then by the second.
  static constexpr int Compare(MeshIntersection64 a, MeshIntersection64 b) { return (a > b) - (a < b); }
  constexpr auto operator<=>(const MeshIntersection64&) const = default;
};

}  // namespace Poly
