#pragma once

#include <vector>

#include "PolyBoolean3DRadialNeighbours.h"
#include "PolyThreadMode.h"
#include "PolyWindingPair.h"

namespace Poly {
class DisjointSets;
}

namespace Poly::Boolean3D {

/// Finds the regions into which the patches of an arrangement divide space, and carries winding numbers from
/// one to the next. Region 0 is the unbounded one. Patches that do not close anything have the same region on
/// both sides.
class Propagator {
 public:
  Propagator(const QORPolyMeshArrangement& arrangement, ThreadMode mode);

  int GetNbPatches() const { return static_cast<int>(_neighbours.firstPieces.size()); }
  int GetPatch(int piece) const { return _neighbours.patches[piece]; }

  int GetNbRegions() const { return _nbRegions; }
  /// The region to which the normals of a patch point, and the one behind it.
  int InFrontOf(int patch) const { return _regions[FrontSide(patch)]; }
  int Behind(int patch) const { return _regions[BackSide(patch)]; }

  /// How often each operand encloses each region. Throws E_FAIL when an operand is not closed: then its
  /// surfaces do not tell inside from outside.
  /// `ignoresSecond`: the second one may be open, and encloses nothing.
  std::vector<WindingPair> PropagateWinding(bool ignoresSecond = false) const;
  /// How often a patch belongs to the surface of each operand.
  WindingPair GetMultiplicity(int patch) const;

 private:
  void PropagateSideAroundEdges(DisjointSets& sides) const;
  void PropagateSideAlongRays(DisjointSets& sides, ThreadMode mode) const;
  std::vector<int> ChooseSeedTriangles(const DisjointSets& surfaces) const;
  int UpperSide(int piece) const;
  int ExteriorSide() const { return FrontSide(GetNbPatches()); }  ///< of nothing: it looks into region 0

  const QORPolyMeshArrangement& _arrangement;
  RadialNeighbours _neighbours;
  std::vector<int> _regions;  ///< by side of a patch
  int _nbRegions = 1;
};

}  // namespace Poly::Boolean3D
