// Around a bar on which both solids have triangles, the jumps alone tell in which wedges each of them lies.
// That decides about the triangles there, and with them about their patches. A patch that no such bar reaches
// lies wholly inside the other solid or outside it, which a vertical line tells.

#include "PolyOverlaySolidWNFromSegments.h"

#include <algorithm>

#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayPatchCPBMBuilder.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayVerticalLines.h"
#include "PolyOverlayWholeFaces.h"
#include "QORBVHTree.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

class SolidWNFromSegmentPropagator {
 public:
  using Pair = std::array<int, 2>;

  SolidWNFromSegmentPropagator(QORPolyBodyOverlay& overlay, Pair target)
      : _overlay(overlay), _target(target) {}

  HRESULT Propagate(Poly::FunctionRef<HRESULT(QORPolyOverlayFace*, int)> callback) {
    HRESULT code = CreatePatchCPBMLocal(_overlay, {}, {}, nullptr, nullptr, _patches);
    if (FAILED(code)) return code;
    _verdicts.assign(_patches->GetNbPatches(), Untouched);
    code = ForEachBar(_overlay, {}, [&](QORPolyOverlayBar* bar) {
      return GetPermanentRefElement(bar) == bar ? ProcessBar(bar) : S_OK;
    });
    const auto report = [&](const Triangle& key) {
      return callback(_overlay.GetFace(key.cellId), key.triangle);
    };
    for (int patch = 0; patch < std::ssize(_verdicts) && SUCCEEDED(code); ++patch) {
      if (_verdicts[patch] == Untouched) code = ProcessUntouchedShell(patch);
      if (SUCCEEDED(code) && _verdicts[patch] == Selected) code = _patches->Visit(patch, report);
    }
    return code;
  }

 private:
  enum Verdict : char { Untouched, Selected, Excluded };

  /// Triangles in one half-plane around a bar.
  struct Group {
    int first, end;  ///< their places in the turning order
    Pair beyond;     ///< the winding numbers in the wedge that follows them
  };

  HRESULT Decide(const Triangle& triangle, bool isSelected) {
    Verdict& verdict = _verdicts[_patches->GetPatchOf(triangle)];
    const Verdict former = std::exchange(verdict, isSelected ? Selected : Excluded);
    return former == Untouched || former == verdict ? S_OK : E_FAIL;
  }

  HRESULT ProcessBar(QORPolyOverlayBar* bar) {
    const auto takesPart = [&](QORPolyOverlayFace* face, int triangle) {
      return _patches->GetPatchOf(Triangle(face, triangle)) >= 0;
    };
    HRESULT code = CollectTrianglesAroundBar(bar, takesPart, _around);
    if (FAILED(code) || _around.empty()) return code;

    // The numbers are counted from an unknown start; the lowest wedge of each solid lies outside it.
    const TrianglesAroundBarOrder order(_around);
    std::vector<Group> groups;
    Pair sum = {0, 0}, lowest = {0, 0}, highest = {0, 0};
    for (int i = 0, first = 0; i < order.GetCount(); ++i) {
      for (const int operand : {0, 1})
        sum[operand] -=
            order[i].GetOrientation() * GetTriangleFirstWN(order[i].face, order[i].triangle, operand);
      if (i + 1 < order.GetCount() && order.IsInHalfPlaneOfNext(i)) continue;
      groups.push_back({std::exchange(first, i + 1), i + 1, sum});
      for (const int operand : {0, 1}) {
        lowest[operand] = std::min(lowest[operand], sum[operand]);
        highest[operand] = std::max(highest[operand], sum[operand]);
      }
    }
    if (sum != Pair{0, 0}) return E_FAIL;
    if (lowest[0] == highest[0] || lowest[1] == highest[1]) return S_OK;

    const auto isTarget = [&](const Group& group) {
      return (group.beyond[0] > lowest[0]) == (_target[0] > 0) &&
             (group.beyond[1] > lowest[1]) == (_target[1] > 0);
    };
    const Group* previous = &groups.back();
    for (const Group& group : groups) {
      const bool bounds = isTarget(*std::exchange(previous, &group)) != isTarget(group);
      Triangle smallest = order[group.first].GetKey();
      for (int i = group.first; i < group.end; ++i) smallest = std::min(smallest, order[i].GetKey());
      for (int i = group.first; i < group.end; ++i)
        code = FirstFailure(code, Decide(order[i].GetKey(), bounds && order[i].GetKey() == smallest));
    }
    return code;
  }

  HRESULT ProcessUntouchedShell(int patch) {
    const auto [seedFace, seed] = _patches->GetSeedTriangle(patch);
    const int own = seedFace->operand->index, other = 1 - own;
    _verdicts[patch] = Excluded;
    // A wall inside its solid, or the place where two lumps of it touch, bounds nothing.
    if (GetTriangleFirstWN(seedFace, seed, own) == 0 || _overlay.GetOperand(other)->faces.empty())
      return S_OK;
    if (!_trees[other]) _trees[other] = BuildOperandBVHTree(_overlay, 2, other);
    if (!_trees[other]) return E_FAIL;

    // Triangles that the other operand has lost to coinciding ones still bound it.
    FindTriangleBelow finder;
    finder.SetFilter(
        [](QORPolyOverlayFace* face, int triangle) { return !IsTriangleOneSided(face, triangle); });
    const auto search = [&](const QORMathPoint& top, std::vector<ProjectedTriangle>& candidates) {
      return finder.FindCandidates(*_trees[other], top, FindTriangleBelow::NoFloor, candidates);
    };
    std::vector<ProjectedTriangle> met;
    for (const Triangle& member : _patches->GetMembers(patch)) {
      QORPolyOverlayFace* const face = _overlay.GetFace(member.cellId);
      const int last = member.triangle != 0 ? member.triangle : face->mesh->GetMaxTriangleIndex();
      for (int triangle = std::max(member.triangle, 1), corners[3]; triangle <= last; ++triangle) {
        if (FAILED(face->mesh->GetTriangle(triangle, corners))) continue;
        const HRESULT code = ClimbToTriangle(face, triangle, search, met);
        if (FAILED(code)) return code;
        if (code != S_OK) continue;
        int winding = 0;
        for (const ProjectedTriangle& crossed : met)
          winding -= crossed.orientation * crossed.face->jump[other];
        if ((winding > 0) == (_target[other] > 0)) _verdicts[patch] = Selected;
        return S_OK;
      }
    }
    return E_FAIL;
  }

  QORPolyBodyOverlay& _overlay;
  zul::SharedPtr<QORBVHTree> _trees[2];  ///< by operand, made on first need
  Pair _target;
  std::shared_ptr<CPBMLayer> _patches;
  std::vector<Verdict> _verdicts;  ///< by patch
  std::vector<OrientedTriangle> _around;
};

}  // namespace

HRESULT SolidWNFromSegments(QORPolyBodyOverlay& overlay, std::array<int, 2> target,
                            Poly::FunctionRef<HRESULT(QORPolyOverlayFace*, int triangle)> callback) {
  if (overlay.GetNbOperands() != 2) return E_FAIL;
  const HRESULT code = SolidWNFromSegmentPropagator(overlay, target).Propagate(callback);
  if (FAILED(code)) return code;
  for (const int operand : {0, 1}) overlay.SetOperandDone(operand, true);
  return S_OK;
}

}  // namespace PolyOverlay
