/*
 * Labels the two sides of each patch as outside or inside one operand. Patches on which the
 * operand has a jump start with labels, since the sign tells which side is which. From them the
 * labels spread around the border bars, through the wedges between triangles that follow each
 * other in turning order, until no undecided patch gains one. AppySide turns the finished labels
 * into winding numbers, and GetInconsistency collects the original cells of the patches whose
 * labels contradict each other.
 */
#include "PolyOverlaySurfacicSides.h"

#include <set>

#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayPatchCPBMBuilder.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayWholeFaces.h"

namespace PolyOverlay {

namespace {

/// A patch that faces the same wedge as this one does.
struct PatchNeighbour {
  int patch;
  bool ownSide, side;  ///< true for the front
  auto operator<=>(const PatchNeighbour&) const = default;
};
using Adjacency = std::map<int, std::set<PatchNeighbour>>;

// Each contact is entered for both of its patches, so that labels can spread either way.
Adjacency GetPatchAdjacency(const QORPolyBodyOverlay& overlay, int operand, const CPBMLayer& patches,
                            const std::vector<Bar>& borderBars) {
  Adjacency adjacency;
  std::vector<OrientedTriangle> around;
  for (const Bar& bar : borderBars) {
    around.clear();
    for (const OrientedTriangle& triangle : EdgeOrbit(overlay, bar))
      if (patches.GetPatchOf(triangle.GetKey()) >= 0) around.push_back(triangle);
    // Where the operand ends its two sides meet, and the bar tells nothing.
    const auto isOfOperand = [&](const OrientedTriangle& t) {
      return GetTriangleFirstWN(t.face, t.triangle, operand) != 0;
    };
    if (around.size() < 2 || std::count_if(around.begin(), around.end(), isOfOperand) == 1) continue;
    const TrianglesAroundBarOrder order(around);
    for (int i = 0; i < order.GetCount(); ++i) {
      // The modulo closes the ring: the wedge after the last triangle ends at the first one.
      const OrientedTriangle &a = order[i], &b = order[(i + 1) % order.GetCount()];
      const int first = patches.GetPatchOf(a.GetKey()), second = patches.GetPatchOf(b.GetKey());
      // The wedge lies after a and before b. A reversed triangle shows its front to the wedge
      // after it, one that is not reversed to the wedge before it. Two triangles that are not
      // reversed thus meet with the back of a and the front of b.
      adjacency[first].insert({second, a.IsReversed(), !b.IsReversed()});
      adjacency[second].insert({first, !b.IsReversed(), a.IsReversed()});
    }
  }
  return adjacency;
}

/// A patch that does not bound the operand has the same on both of its sides.
void PropagatePatchSides(Adjacency& adjacency, SurfacicSides& sides) {
  // Every patch in the map starts as pending, and those without labels simply pass nothing on.
  std::set<int> pending;
  for (const auto& entry : sides) pending.insert(entry.first);
  while (!pending.empty()) {
    const int patch = pending.extract(pending.begin()).value();
    const SurfacicSideInfo own = sides[patch];
    for (const PatchNeighbour& neighbour : adjacency[patch]) {
      SurfacicSideInfo& next = sides[neighbour.patch];
      if (next.IsDecided()) continue;
      const auto spread = [&](const bool from[2], bool to[2]) {
        // Labels are only ever added, and a patch becomes pending again only when it gains one, so
        // the loop ends.
        if (!from[neighbour.ownSide] || to[neighbour.side]) return;
        to[0] = to[1] = true;
        pending.insert(neighbour.patch);
      };
      spread(own.outside, next.outside);
      spread(own.inside, next.inside);
    }
  }
}

}  // namespace

HRESULT GetPatchesSide(QORPolyBodyOverlay& overlay, int operand, std::shared_ptr<ITrianglesPatches>& patches,
                       SurfacicSides& sides) {
  const auto getJump = [&](const Triangle& key) {
    return GetTriangleFirstWN(overlay.GetFace(key.cellId), key.triangle, operand);
  };
  PatchCPBMBuilder builder(overlay);
  // Patches are split wherever the jump changes, so that the first member can speak for its whole
  // patch. The bars at these splits are collected, because the labels later cross from patch to
  // patch there.
  builder.trianglePairFilter = [&](const Triangle& a, const Triangle& b) { return getJump(a) == getJump(b); };
  builder.collectCutBars = true;
  if (const HRESULT code = builder.Run(); FAILED(code)) return code;

  const CPBMLayer& layer = *builder.GetLayer();
  for (int patch = 0; patch < static_cast<int>(layer.GetNbPatches()); ++patch) {
    SurfacicSideInfo& info = sides[patch];
    // Index 0 is the back and 1 the front. A jump of 1 marks the back as outside and the front as
    // inside, a jump of -1 the reverse.
    if (const int jump = getJump(layer.GetMembers(patch).front()))
      info.outside[jump < 0] = info.inside[jump > 0] = true;
  }
  Adjacency adjacency = GetPatchAdjacency(overlay, operand, layer, builder.GetCutBars());
  PropagatePatchSides(adjacency, sides);
  patches = builder.GetLayer();
  return S_OK;
}

HRESULT AppySide(QORPolyBodyOverlay& overlay, int operand, int, const ITrianglesPatches& patches,
                 const SurfacicSides& sides) {
  for (const auto& entry : sides) {
    const SurfacicSideInfo& info = entry.second;
    if (info.IsEmpty() || info.IsContradictory()) continue;
    const HRESULT code = patches.Visit(entry.first, [&](const Triangle& key) {
      QORPolyOverlayFace* const face = overlay.GetFace(key.cellId);
      // With only the back outside, the jump is 1 - 0 = 1 and the back gets 0. With neither side
      // outside, the jump is 0 and the back gets 1, as for a patch within the operand.
      StoreJump(face, key.triangle, operand, info.outside[0] - info.outside[1]);
      StoreBackWN(face, key.triangle, operand, !info.outside[0]);
      return S_OK;
    });
    if (FAILED(code)) return code;
  }
  overlay.SetOperandDone(operand, true);
  return S_OK;
}

HRESULT GetInconsistency(QORPolyBodyOverlay& overlay, const ITrianglesPatches& patches,
                         const SurfacicSides& sides, Poly::Set<QORPolyCell*>& cells) {
  const auto insertOrigin = [&](const QORPolyOverlayFace* origin, int, int) {
    // An ancestor without an original cell is passed over with S_OK, so that the walk goes on to
    // the others.
    return origin && origin->origin ? cells.Insert(origin->origin) : S_OK;
  };
  const auto insertOrigins = [&](const Triangle& key) {
    return IterateOnTriangleFiliation(overlay.GetFace(key.cellId), key.triangle, insertOrigin);
  };
  for (const auto& [patch, info] : sides)
    if (info.IsContradictory())
      if (const HRESULT code = patches.Visit(patch, insertOrigins); FAILED(code)) return code;
  return S_OK;
}

}  // namespace PolyOverlay
