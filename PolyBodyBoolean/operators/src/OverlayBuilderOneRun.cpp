// How the overlay builder finds contacts without passes: in one descent of two trees.
#include <vector>

#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayFaceOverlaying.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayOverlayingStages.h"
#include "PolyOverlayPatchGraph.h"
#include "PolyOverlayStageRuns.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayIntersector.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;

namespace {

// This is passed to the exact intersector once the tolerant stages have dealt with faces that lie
// on each other, so that only crossing faces are left for it.
constexpr unsigned WithoutCoplanarPairs = 0;

// The descents are given the tree of operand 0 as their first side and that of operand 1 as their
// second, so the side is already the operand index. Swapping the trees in a call would break this.
int GetOperandOfSide(int side) { return side; }

/// Builds the trees over the faces of the first so many operands.
HRESULT BuildTrees(QORPolyBodyOverlay& overlay, std::span<zul::SharedPtr<QORBVHTree>> trees,
                   QORPolyOverlayDebug* debug) {
  using namespace Poly::Overlay::Debug;
  if (debug) debug->BeginStage(eOverlay, eBVH);
  HRESULT code = S_OK;
  // The length of the span decides how many operands get a tree: two in `RunOnce`, one in
  // `RunOverlayingEdgeOperand1`. A null tree is a failure and ends the loop, whereas a tree
  // without a root is accepted here and is left to the callers.
  for (int operand = 0; operand < std::ssize(trees) && SUCCEEDED(code); ++operand)
    if (!(trees[operand] = BuildOperandBVHTree(overlay, 2, operand))) code = E_FAIL;
  if (debug) debug->EndStage(eOverlay, eBVH, &overlay, code);
  return code;
}

/// Finds the regions in which faces lie on each other, and their outlines. `descend` runs an intersector.
template <class Descend>
HRESULT OverlayFaces(QORPolyBodyOverlay& overlay, const Descend& descend, QORPolyOverlayDebug* debug) {
  // An S_FALSE from `descend`, as `RunTolerant` gives when a tree has no root, counts as success,
  // so the patch graph and the face overlaying still run.
  HRESULT code = descend(QORPolyOverlayTolerantIntersector());
  if (SUCCEEDED(code)) code = PatchGraph(overlay).Run(debug);
  return FAILED(code) ? code : FaceOverlaying().Run(overlay, debug);
}

// Both tolerant runs call this after their last intersection even if a stage has failed, so the
// parameter layers do not outlive the stages that precede it.
void ReleaseCurveParameters(const QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayEdge* edge : CollectEdgeCells(overlay)) edge->ReleaseCurveParameterLayer();
}

/// Of two points on a tip, one whose other side lies on the border of the other's support stands for both.
HRESULT MergeRedundantPoints(QORPolyOverlayTip* tip) {
  // The mates are gathered before anything is merged, so the loops below do not walk the tip's own
  // list while merges change it. A merge can take a point out of the overlay, hence `IsStored` is
  // asked anew for each pair.
  std::vector<QORPolyCopoint*> mates;
  for (const QORPolyCopoint* side : tip->Points()) mates.push_back(side->GetMate());
  for (const QORPolyCopoint* lower : mates)
    for (const QORPolyCopoint* higher : mates)
      if (lower->owner->IsStored() && higher->owner->IsStored() &&
          IsSubElementOf(lower->support, higher->support))
        if (const HRESULT code = tip->GetOverlay()->MergePoints(lower->GetPoint(), higher->GetPoint());
            FAILED(code))
          return code;
  return S_OK;
}

/// Each triangle near a tip has given it a point of its own, and curves that arrive at different ones must
/// still meet.
HRESULT CleanUpTolerantContacts(QORPolyBodyOverlay& overlay) {
  // Points are merged first, since segments can become redundant only when their ends have come
  // together.
  const HRESULT code = ForEachTipWithDefaultFilter(overlay, MergeRedundantPoints);
  return FAILED(code) ? code : CollapseRedundantSegments(overlay);
}

}  // namespace

// Builds its own trees over operands 0 and 1, which must already be in the overlay. If one of them
// has nothing that could touch, it returns S_FALSE and neither triangulates nor post-processes.
HRESULT QORPolyBodyOverlayBuilder::RunOnce(bool postProcess) {
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/false);
  zul::SharedPtr<QORBVHTree> trees[2];
  HRESULT code = BuildTrees(*_overlay, trees, _debug);
  if (FAILED(code)) return code;
  // A wire has no triangles, but with a tolerance its edges are laid on those of the other operand.
  const auto canTouch = [&](int operand) {
    return trees[operand]->GetRoot() ||
           (_options->DoTolerant() && !_overlay->GetOperand(operand)->edges.empty());
  };
  if (!canTouch(0) || !canTouch(1)) return S_FALSE;
  // Without a tolerance, `canTouch` has accepted only operands whose tree has a root, so both
  // roots can be dereferenced in the exact branch. The tolerant branch may get a wire and has to
  // test them itself.
  if (_options->DoTolerant())
    code = RunTolerant(*trees[0], *trees[1]);
  else
    code = QORPolyOverlayExactIntersector(OverlayTriangleIntersector::CoplanarBorders)
               .Run(*trees[0]->GetRoot(), nullptr, *trees[1]->GetRoot(), nullptr, GetOperandOfSide, *_overlay,
                    _debug);
  return Finish(code, postProcess);
}

// Goes from faces to edges to vertices, and only then searches for proper crossings. Each stage
// runs only if those before it have succeeded.
HRESULT QORPolyBodyOverlayBuilder::RunTolerant(const QORBVHTree& first, const QORBVHTree& second) {
  const auto descend = [&](const QORPolyOverlayIntersector& intersector) {
    // For a wire this answers S_FALSE, not a failure. So if operand 1 has edges but no triangles,
    // both descents are skipped, yet its edges and vertices are still laid on the faces of operand
    // 0.
    if (!first.GetRoot() || !second.GetRoot()) return S_FALSE;
    return intersector.Run(*first.GetRoot(), nullptr, *second.GetRoot(), nullptr, GetOperandOfSide, *_overlay,
                           _debug);
  };
  HRESULT code = OverlayFaces(*_overlay, descend, _debug);
  if (SUCCEEDED(code)) code = OverlayEdgesOnFaces(*_overlay, first, second, _debug);
  if (SUCCEEDED(code)) code = OverlayVerticesOnFaces(*_overlay, first, second, _debug);
  if (SUCCEEDED(code)) code = descend(QORPolyOverlayExactIntersector(WithoutCoplanarPairs));
  ReleaseCurveParameters(*_overlay);
  return FAILED(code) ? code : CleanUpTolerantContacts(*_overlay);
}

// Takes the code of the contact search and stores the final one in `_result`. Without
// `postProcess` the overlay keeps its contacts but is not triangulated.
HRESULT QORPolyBodyOverlayBuilder::Finish(HRESULT code, bool postProcess) {
  if (SUCCEEDED(code) && postProcess) code = Triangulate(*_overlay, nullptr, _debug);
  if (SUCCEEDED(code) && postProcess) code = PostProcessContacts(*_overlay, nullptr, _debug);
  return _result = code;
}

// Works on the callers' trees instead of building any, so each node must carry an attribute with a
// body. In a tolerant run it lays faces on each other but, unlike `RunTolerant`, has no stages for
// edges and vertices on faces.
HRESULT QORPolyBodyOverlayBuilder::RunOnTrees(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                              const QORMathTransformation* firstTransformation,
                                              const QORMathTransformation* secondTransformation,
                                              bool postProcess) {
  Reset();
  const QORPolyBody* bodies[2];
  const QORMathTransformation* placements[2] = {firstTransformation, secondTransformation};
  for (const int k : {0, 1}) {
    const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(k == 0 ? first : second);
    if (!attribute || !(bodies[k] = attribute->GetPolyBody())) return _result = E_FAIL;
    // With both a caller's transformation and a position, the position is applied first, and the
    // product is kept in a member because `placements` only points to it. With one of them that
    // one is used, and with neither the placement stays null.
    if (const QORMathTransformation* const position = attribute->GetPosition())
      placements[k] = placements[k] ? &_products[k].emplace(*placements[k] * *position) : position;
  }
  HRESULT code = CreateOverlay(*bodies[0], placements[0], 0, *bodies[1], placements[1], 1);
  if (FAILED(code)) return code;
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/false);

  // The descent gets the callers' transformations, not `placements`, which serve only to create
  // the overlay.
  const auto descend = [&](const QORPolyOverlayIntersector& intersector) {
    return intersector.Run(first, firstTransformation, second, secondTransformation, GetOperandOfSide,
                           *_overlay, _debug);
  };
  if (!_options->DoTolerant())
    return Finish(descend(QORPolyOverlayExactIntersector(OverlayTriangleIntersector::CoplanarBorders)),
                  postProcess);
  code = OverlayFaces(*_overlay, descend, _debug);
  if (SUCCEEDED(code)) code = descend(QORPolyOverlayExactIntersector(WithoutCoplanarPairs));
  ReleaseCurveParameters(*_overlay);
  return Finish(FAILED(code) ? code : CleanUpTolerantContacts(*_overlay), postProcess);
}

// Lays only the edges of operand 1 on the faces of operand 0. It searches for no crossings and
// triangulates nothing.
HRESULT QORPolyBodyOverlayBuilder::RunOverlayingEdgeOperand1(
    const QORPolyBody& first, const QORMathTransformation* firstTransformation, int firstTag,
    const QORPolyBody& second, const QORMathTransformation* secondTransformation, int secondTag) {
  Reset();
  HRESULT code = CreateOverlay(first, firstTransformation, firstTag, second, secondTransformation, secondTag);
  // An array of one makes `BuildTrees` stop after operand 0; operand 1 needs no tree, as only its
  // edges are used.
  zul::SharedPtr<QORBVHTree> tree[1];
  if (SUCCEEDED(code)) code = BuildTrees(*_overlay, tree, _debug);
  if (SUCCEEDED(code)) code = OverlayOperand1EdgesOnFaces(*_overlay, *tree[0], _debug);
  if (SUCCEEDED(code)) code = ForEachTipOfOperand(_overlay->GetOperand(1), {}, MergeRedundantPoints);
  return _result = code;
}
