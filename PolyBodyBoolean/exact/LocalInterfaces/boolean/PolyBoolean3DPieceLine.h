#pragma once

#include "PolyMeshArrangementVerticalLine.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

/// A vertical line through a piece of an arrangement.
class PieceLine {
 public:
  /// The piece must not stand upright.
  PieceLine(const QORPolyMeshArrangement& arrangement, int piece);

  /// The next piece on the line under this one, or -1. The line has to run through the given piece.
  int FindTriangleBelow(int piece) const;

 private:
  /// The piece of an input triangle through which the line runs, or -1.
  int FindPieceOf(int triangle) const;

  const QORPolyMeshArrangement& _arrangement;
  const MeshArrangement::VerticalLine _line;
};

}  // namespace Poly::Boolean3D
