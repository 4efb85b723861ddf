#pragma once

#include <optional>

#include "PolyDescendPairs.h"
#include "QORBVHNodeConst.h"

namespace Poly::Clashes {

/// A node of a body's tree, and where that tree is put.
struct PolyPlacedBody {
  const QORBVHNodeConst& root;
  QORMathTransformation placement;

  /// 2 when the leaves hold triangles of faces, 1 for curves of edges, 0 for vertices; -1 in a tree over
  /// other things.
  int GetCellDimension() const;
  /// For the body's meshes and curves, which do not contain the position that the tree was built with.
  QORMathTransformation GetCellPlacement() const;
  /// More than all rounding of placed points and boxes. Not finite when the placement is not.
  double GetRounding() const;
  /// The test of a box of this tree against one of the other. It loses no two elements that come within the
  /// tolerance in the world. None when a placement is not finite or this one flattens space.
  std::optional<Poly::BoxOverlap> GetOverlap(const PolyPlacedBody& other, double tolerance = 0.0) const;
};

}  // namespace Poly::Clashes
