#include "PolyBoolean3DPropagator.h"

#include <utility>

#include "PolyBoolean3DPieceLine.h"
#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyForEachRange.h"
#include "QORPolyMeshArrangement.h"

// Sides of patches that look into the same region are united: first around the edges, which settles each
// connected surface for itself, then along vertical lines from one surface down to the next. No seed is
// trusted to face the exterior: the exterior is where a line meets nothing any more.

namespace Poly::Boolean3D {

Propagator::Propagator(const QORPolyMeshArrangement& arrangement, ThreadMode mode)
    : _arrangement(arrangement), _neighbours(BuildRadialNeighbours(arrangement, mode)) {
  DisjointSets sides(ExteriorSide() + 1);
  PropagateSideAroundEdges(sides);
  PropagateSideAlongRays(sides, mode);

  const int exterior = sides.Find(ExteriorSide());
  _regions.resize(ExteriorSide());
  for (int side = 0; side < ExteriorSide(); ++side) {
    const int first = sides.Find(side);
    _regions[side] = first == exterior ? 0 : first == side ? _nbRegions++ : _regions[first];
  }
}

void Propagator::PropagateSideAroundEdges(DisjointSets& sides) const {
  for (const auto& [a, b] : _neighbours.facingSides) sides.Unite(a, b);
}

/// Returns the side of its patch that a piece turns upwards.
int Propagator::UpperSide(int piece) const {
  const bool facesDown =
      MeshArrangement::FacesDown(_arrangement.GetTriangles(), _arrangement.GetPiece(piece).origin);
  return facesDown ? BackSide(GetPatch(piece)) : FrontSide(GetPatch(piece));
}

/// Chooses for each surface a piece that does not stand upright. A surface without one encloses nothing.
std::vector<int> Propagator::ChooseSeedTriangles(const DisjointSets& surfaces) const {
  std::vector<int> surfaceOf(GetNbPatches());
  std::vector<char> needsSeed(GetNbPatches());
  int nbLeft = 0;
  for (int patch = 0; patch < GetNbPatches(); ++patch) {
    surfaceOf[patch] = surfaces.Find(FrontSide(patch)) / 2;
    needsSeed[patch] = surfaceOf[patch] == patch;
    nbLeft += needsSeed[patch];
  }
  std::vector<int> seeds;
  for (int piece = 0; nbLeft > 0 && piece < _arrangement.GetNbPieces(); ++piece) {
    char& isNeeded = needsSeed[surfaceOf[GetPatch(piece)]];
    if (!isNeeded ||
        MeshArrangement::StandsUpright(_arrangement.GetTriangles(), _arrangement.GetPiece(piece).origin))
      continue;
    seeds.push_back(piece);
    isNeeded = false, --nbLeft;
  }
  return seeds;
}

void Propagator::PropagateSideAlongRays(DisjointSets& sides, ThreadMode mode) const {
  DisjointSets surfaces(sides);
  for (int patch = 0; patch < GetNbPatches(); ++patch) surfaces.Unite(FrontSide(patch), BackSide(patch));
  const std::vector<int> seeds = ChooseSeedTriangles(surfaces);
  constexpr std::size_t FewRays = 32;  // which cost less than the tree
  if (seeds.size() > FewRays) _arrangement.GetTree().PlantApart(mode);

  DisjointSets linked(surfaces);  // by the lines so far
  const auto descend = [&](int seed, const auto& isFarEnough) {
    const PieceLine line(_arrangement, seed);
    for (int piece = seed; piece >= 0;) {
      const int under = UpperSide(piece) ^ 1;
      piece = line.FindTriangleBelow(piece);
      const int met = piece >= 0 ? UpperSide(piece) : ExteriorSide();
      sides.Unite(under, met);
      linked.Unite(under, met);
      if (isFarEnough(met)) break;
    }
  };
  const auto descendToNextSurface = [&](std::size_t i, std::size_t, unsigned) {
    const int own = surfaces.Find(UpperSide(seeds[i]));
    descend(seeds[i], [&](int side) { return surfaces.Find(side) != own; });
  };
  ForEachRange(seeds.size(), 1, descendToNextSurface, mode);

  // Surfaces like the links of a chain may each have found the other one below. Then one of them goes on
  // until it meets what hangs together with the unbounded region.
  const auto isGrounded = [&](int side) { return linked.Find(side) == linked.Find(ExteriorSide()); };
  for (int seed : seeds)
    if (!isGrounded(UpperSide(seed))) descend(seed, isGrounded);
}

WindingPair Propagator::GetMultiplicity(int patch) const {
  return _arrangement.GetPiece(_neighbours.firstPieces[patch]).multiplicity;
}

std::vector<WindingPair> Propagator::PropagateWinding(bool ignoresSecond) const {
  // The sides that look into each region, as a list.
  std::vector<int> first(_nbRegions, -1), next(_regions.size());
  for (int side = 0; side < ExteriorSide(); ++side) next[side] = std::exchange(first[_regions[side]], side);

  std::vector<WindingPair> windings(_nbRegions);
  std::vector<char> isReached(_nbRegions);
  // Regions other than 0 start a walk only around upright sheets, which no vertical line has placed.
  for (int start = 0; start < _nbRegions; ++start) {
    if (std::exchange(isReached[start], true)) continue;
    for (std::vector<int> left{start}; !left.empty();) {
      const int region = left.back();
      left.pop_back();
      for (int side = first[region]; side >= 0; side = next[side]) {
        const int patch = side / 2, beyond = _regions[side ^ 1];
        WindingPair step = GetMultiplicity(patch);
        if (ignoresSecond) step.second = 0;
        const WindingPair winding = windings[region] + step * (side == FrontSide(patch) ? 1 : -1);
        if (!std::exchange(isReached[beyond], true)) {
          windings[beyond] = winding;
          left.push_back(beyond);
        }
        if (windings[beyond] != winding) ThrowExceptionHR(E_FAIL);
      }
    }
  }
  return windings;
}

}  // namespace Poly::Boolean3D
