#pragma once

#include <array>

#include "PolyWindingPair.h"

namespace Poly::MeshArrangement {

/// A triangle of the arrangement.
struct Piece {
  std::array<int, 3> corners;
  WindingPair multiplicity;  ///< of all input triangles that lie on it
  int origin;                ///< the triangle from which it was cut and like which it turns
};

}  // namespace Poly::MeshArrangement
