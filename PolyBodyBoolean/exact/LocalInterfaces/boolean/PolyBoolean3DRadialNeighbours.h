#pragma once

#include <utility>
#include <vector>

#include "PolyThreadMode.h"

class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

/// The two sides of piece or patch number i: the one to which its normal points, and the other.
constexpr int FrontSide(int i) { return 2 * i; }
constexpr int BackSide(int i) { return 2 * i + 1; }

/// How the pieces of an arrangement hang together.
///
/// Over nearly all edges one piece simply goes on as another, turned alike and with the same multiplicity.
/// What hangs together so is a patch: it has one region in front of it and one behind it, and all later
/// stages deal with patches, of which there are few.
struct RadialNeighbours {
  std::vector<int> patches;      ///< by piece
  std::vector<int> firstPieces;  ///< by patch, ascending
  /// Around all other edges: sides of patches that look at each other with nothing between them.
  std::vector<std::pair<int, int>> facingSides;
};

RadialNeighbours BuildRadialNeighbours(const QORPolyMeshArrangement& arrangement, ThreadMode mode);

}  // namespace Poly::Boolean3D
