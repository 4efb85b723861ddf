#pragma once

#include <vector>

#include "PolyThreadMode.h"
#include "PolyWindingPair.h"

class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

/// The regions into which the pieces of an arrangement divide space. Region 0 is the unbounded one. Pieces
/// that do not close anything have the same region on both sides.
class Regions {
 public:
  Regions(const QORPolyMeshArrangement& arrangement, ThreadMode mode);

  int Size() const { return _nbRegions; }
  /// The region to which the normal of the piece points, and the one behind it.
  int InFrontOf(int piece) const { return _regions[2 * piece]; }
  int Behind(int piece) const { return _regions[2 * piece + 1]; }

  /// How often each operand encloses each region. Empty when an operand is not closed: then its surfaces do
  /// not tell inside from outside.
  std::vector<WindingPair> ComputeWindings() const;

 private:
  const QORPolyMeshArrangement& _arrangement;
  std::vector<int> _regions;  ///< by side of a piece
  int _nbRegions = 1;
};

}  // namespace Poly::Boolean3D
