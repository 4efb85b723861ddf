/*
 * Turns the triangles of a patch like its seed and, where their jumps differ in sign, gives them
 * one jump per operand. ReconcileOrientation builds the patches, lets FindMixedPatches pick those
 * that may need a change, and hands these one by one to ReorientPatch. There a walk settles the
 * orientations first and the jumps follow, because a jump is read against the orientation of its
 * triangle. The results go straight into the overlay, while the patch layer stays as it was built.
 * With one overlay option on, ReconcilePatchOrientation does the whole work instead.
 */
#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <map>

#include "PolyHWOPatches.h"
#include "PolyIndexLoops.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPatchOrientation.h"
#include "PolyOverlayPlainBars.h"
#include "PolyOverlayPropagatorAroundBars.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWholeFaces.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORProgressCallback.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

using FaceTriangle = std::pair<QORPolyOverlayFace*, int>;

/// Chooses the jump of a patch from the oriented jumps of its triangles: the smallest magnitude, with the
/// sign of the majority. Returns false when all of them have one sign, or all are 0, so that nothing is to be
/// written.
bool ChooseOperandWindingNumber(const std::vector<FaceTriangle>& triangles, int operand, int& jump) {
  int negative = 0, positive = 0, zero = 0, magnitude = 0;
  for (const auto& [face, triangle] : triangles) {
    const int value = GetTriangleOrientedFirstWN(face, triangle, operand);
    ++(value < 0 ? negative : value > 0 ? positive : zero);
    if (value != 0 && (magnitude == 0 || std::abs(value) < magnitude)) magnitude = std::abs(value);
  }
  // Zero wins its ties, and positive wins a tie with negative. Oriented jumps of 2, -1 and -3
  // count as two negative and one positive with a smallest magnitude of 1, so the jump becomes -1.
  jump = zero >= negative && zero >= positive ? 0 : negative > positive ? -magnitude : magnitude;
  // False as soon as one count covers the whole list. Jumps of 1 and 3 therefore stay as they are,
  // since they agree in sign though not in size. An empty list gives false too.
  return std::max({negative, positive, zero}) < std::ssize(triangles);
}

/// Tells which patches have triangles that are turned otherwise than a neighbour, or jumps that differ in
/// sign. Nothing has to be written in the others. It errs only towards naming too many.
std::vector<char> FindMixedPatches(const QORPolyBodyOverlay& overlay, const TrianglePatchLayerLocal& layer,
                                   const std::function<bool(int)>& operandFilter) {
  std::vector<int> operands;
  for (int operand = 0; operand < overlay.GetNbOperands(); ++operand)
    if (!operandFilter || operandFilter(operand)) operands.push_back(operand);

  // Chars and not vector<bool>, whose packed bits could not be set one by one through an
  // atomic_ref.
  std::vector<char> isMixed(layer.patches.size());
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    PlainBars bars;
    if (!face->IsUntouched()) bars.Build(*face);
    const auto isTurnedLikeNeighbours = [&](int triangle, int patch) {
      const int orientation = GetTriangleOrientation(face, triangle);
      int vertices[3];
      face->mesh->GetTriangle(triangle, vertices);
      for (int side = 0; side < 3; ++side) {
        // A bar with a plain neighbour in the same mesh can be skipped, because isLikeSeed holds
        // the triangles on both sides against the same seed.
        if (bars.GetAcross(triangle, side).triangle != 0) continue;
        // Where next.GetOrientation() is 1, the neighbour has to carry the opposite orientation of
        // this triangle, and where it is -1, the same one. ReorientPatch uses the same rule when
        // it writes.
        for (const OrientedTriangle& next : EdgeOrbit(face, vertices[side], vertices[(side + 1) % 3]))
          if ((next.face != face || next.triangle != triangle) && layer.GetPatchOf(next.GetKey()) == patch &&
              GetTriangleOrientation(next.face, next.triangle) != -next.GetOrientation() * orientation)
            return false;
      }
      return true;
    };
    // Comparing signs is enough, as jumps that differ only in size are not rewritten later.
    const auto isLikeSeed = [&](int triangle, const PatchConnexePerBarManifold& patch) {
      const auto getSign = [](int jump) { return (jump > 0) - (jump < 0); };
      return GetTriangleOrientation(face, triangle) == GetTriangleOrientation(patch.face, patch.triangle) &&
             std::ranges::all_of(operands, [&](int operand) {
               return getSign(GetTriangleOrientedFirstWN(face, triangle, operand)) ==
                      getSign(GetTriangleOrientedFirstWN(patch.face, patch.triangle, operand));
             });
    };
    Poly::ForEachIndex(face->mesh->GetMaxTriangleIndex(), overlay.GetThreadMode(), [&](int i) {
      const int triangle = i + 1, patch = layer.GetPatchOf(Triangle(face, triangle));
      if (patch < 0) return;
      // Relaxed order will do: inside the loop the flag only goes from 0 to 1, and no other data
      // is read on the strength of it.
      std::atomic_ref<char> mixed(isMixed[patch]);
      if (mixed.load(std::memory_order_relaxed)) return;
      // The test for an untouched face has to stay first, because no bars were built for such a
      // face. Its patch counts as mixed without a closer look.
      if (face->IsUntouched() || !isLikeSeed(triangle, layer.patches[patch]) ||
          !isTurnedLikeNeighbours(triangle, patch))
        mixed.store(true, std::memory_order_relaxed);
    });
  }
  return isMixed;
}

/// Walks a patch from its seed and turns each triangle like the one from which it is reached. Patches are
/// disjoint, so the flood marks of one never stop the walk of another.
HRESULT ReorientPatch(const QORPolyBodyOverlay& overlay, int patch, const TrianglePatchLayerLocal& layer,
                      const std::function<bool(int)>& operandFilter) {
  // The seed keeps its orientation and the others follow it, even if most of them were turned the
  // other way. The list grows during the walk and then serves the choice of the jumps.
  std::vector<FaceTriangle> triangles{layer.GetSeedTriangle(patch)};
  KeySet<Triangle> reached;
  reached.Insert(Triangle(triangles[0].first, triangles[0].second));
  const auto isInPatch = [&](QORPolyOverlayFace* face, int triangle) {
    return layer.GetPatchOf(Triangle(face, triangle)) == patch;
  };
  const PropagatorAroundBars::Process turn = [&](const PropagatorAroundBars::PropagationParameters& bar,
                                                 PropagationFront& front) {
    // With no triangle or several across the bar, there is no single one that continues the
    // surface.
    if (bar.crossed.size() != 1) return S_OK;
    // Where another patch has a triangle too, the bar says nothing about how this one goes on.
    for (const OrientedTriangle& other : bar.blocked)
      if (layer.GetPatchOf(other.GetKey()) >= 0) return S_OK;
    const OrientedTriangle& next = bar.crossed.front();
    // The first arrival settles a triangle, and later ones over its other bars change nothing. So
    // the walk ends even in a patch that closes up on itself with a twist.
    if (reached.Insert(next.GetKey()) != S_OK) return S_OK;
    const int desired =
        -next.GetOrientation() * GetTriangleOrientation(bar.triangle.face, bar.triangle.triangle);
    // Has to happen before the push, since the neighbours of this triangle are turned by the
    // orientation that is stored here.
    if (GetTriangleOrientation(next.face, next.triangle) != desired)
      StoreOrientation(next.face, next.triangle, desired);
    PushTriangle(next, front);
    triangles.emplace_back(next.face, next.triangle);
    return S_OK;
  };
  TrianglePropagator flood(zul::MakeShared<PropagatorAroundBars>(isInPatch, &turn, nullptr, nullptr).get());
  const HRESULT code = flood.RunFromTriangle(triangles[0].first, triangles[0].second);

  // After a failed walk the jumps are left alone, though some triangles may already be turned.
  for (int operand = 0; operand < overlay.GetNbOperands() && SUCCEEDED(code); ++operand) {
    int jump;
    if ((operandFilter && !operandFilter(operand)) || !ChooseOperandWindingNumber(triangles, operand, jump))
      continue;
    for (const auto& [face, triangle] : triangles) {
      if (GetTriangleOrientedFirstWN(face, triangle, operand) == jump) continue;
      // The jump was chosen as seen along the orientation, so the orientation has to be multiplied
      // out again for storing. A chosen jump of -1 on a triangle with orientation -1 is stored as
      // 1.
      StoreJump(face, triangle, operand, jump * GetTriangleOrientation(face, triangle));
    }
  }
  return code;
}

}  // namespace

HRESULT ReconcileOrientation(QORPolyBodyOverlay& overlay, const FacePredicate& faces,
                             QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  return ReconcileOrientation(overlay, CellPredicate(), faces, {}, progress, debug);
}

HRESULT ReconcileOrientation(QORPolyBodyOverlay& overlay, const FacePredicate& faces,
                             const std::function<bool(int)>& operandFilter, QORProgressCallback* progress,
                             QORPolyOverlayDebug* debug) {
  return ReconcileOrientation(overlay, CellPredicate(), faces, operandFilter, progress, debug);
}

HRESULT ReconcileOrientation(QORPolyBodyOverlay& overlay, const CellPredicate& cells,
                             const FacePredicate& faces, const std::function<bool(int)>& operandFilter,
                             QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  // The wrappers turn empty predicates into ones that accept everything, and an empty operand
  // filter is passed on as a null pointer.
  if (overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::ReorientUnedited))
    return ReconcilePatchOrientation(
        overlay, [&](const QORPolyOverlayCell& cell) { return !cells || cells(cell); },
        [&](QORPolyOverlayFace* face, int triangle) { return !faces || faces(*face, triangle); },
        operandFilter ? &operandFilter : nullptr, false, progress, debug);

  TrianglePatchLayerLocal layer(overlay);
  HRESULT code = CreatePatches(overlay, cells, faces, false, layer, false);
  if (FAILED(code)) return code;
  const std::vector<char> isMixed = FindMixedPatches(overlay, layer, operandFilter);
  const FreshFloodMarks marks(overlay);
  const int count = static_cast<int>(layer.patches.size());
  for (int patch = 0; patch < count && SUCCEEDED(code); ++patch) {
    if (isMixed[patch]) code = ReorientPatch(overlay, patch, layer, operandFilter);
    // A cancel takes effect between two patches, and those already done stay changed. With 4
    // patches, the report after patch 1 is 25.
    if (progress && !progress->SetProgress(100.0 * patch / count, 100)) return FirstFailure(code, E_ABORT);
  }
  return progress && !progress->SetProgress(100, 100) ? FirstFailure(code, E_ABORT) : code;
}

}  // namespace Poly::HWO
