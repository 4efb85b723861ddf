#include "QORPolyOverlayBooleanOperatorTol.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "PolyComparePoints.h"
#include "PolyOverlayBooleanRulesClassifier.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayComponentClassifiers.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayOperandSegmentJumpRule.h"
#include "PolyOverlayPlacesBesideCuts.h"
#include "PolyOverlaySideCheck.h"
#include "PolyOverlaySideSelection.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayUnreachedShells.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBoolean.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;

namespace {

constexpr int NoCutter = -1;

HRESULT KeepResultCurves(QORPolyBodyOverlay& overlay, int type, int cutter) {
  if (cutter != NoCutter) {
    OperandSegmentJumpRule rule(*overlay.GetOperand(cutter), /*keepChains=*/false);
    return ApplyRules(overlay, rule);
  }
  BooleanRulesClassifier rule(overlay, type);
  for (const QORPolyOverlayPatch* patch : overlay.Patches()) rule.ClassifyPatch(patch);
  return ApplyRules(overlay, rule);
}

/// Tells whether the triangles leave a gap somewhere, whatever cells join them.
bool HasGap(const QORPolyOverlayOperand* operand) {
  struct Side {
    QORMathPoint low, high;
    int direction;
  };
  const auto compare = [](const Side& a, const Side& b) {
    const int order = Poly::CompareLeftRight(a.low, b.low);
    return order != 0 ? order : Poly::CompareLeftRight(a.high, b.high);
  };
  std::vector<Side> sides;
  for (const QORPolyOverlayFace* face : operand->faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      QORMathPoint corners[3];
      face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
      for (int k = 0; k < 3; ++k) {
        const QORMathPoint &from = corners[k], &to = corners[(k + 1) % 3];
        const int order = Poly::CompareLeftRight(from, to);
        if (order != 0) sides.push_back(order < 0 ? Side{from, to, 1} : Side{to, from, -1});
      }
    }
  std::ranges::sort(sides, [&](const Side& a, const Side& b) { return compare(a, b) < 0; });
  int sum = 0;
  for (std::size_t i = 0; i < sides.size(); ++i) {
    if (i > 0 && sum != 0 && compare(sides[i - 1], sides[i]) != 0) return true;
    sum += sides[i].direction;
  }
  return sum != 0;
}

HRESULT AddOperands(QORPolyBodyOverlay& overlay, QORPolyOverlayBodyBuilder& builder, int type, int cutter) {
  ClearProcessedFlag(overlay);
  ResetWindingNumbers(overlay, -1);
  const FloodScope scope(overlay);
  for (const int k : {0, 1}) MarkDisconnectedFaces(overlay.GetOperand(k));
  const int firstSide = type == QORPolyBoolean::eBooleanIntersection ? 1 : -1;
  QORPolyOverlayOperand* const first = overlay.GetOperand(cutter == 0);
  HRESULT code = PropagateFromSegmentsTol(first, firstSide, 1, &builder, /*bothSides=*/true);
  if (FAILED(code)) return code;
  if (cutter != NoCutter) {
    code = ClassifyUnreachedFaces(overlay, &builder, BooleanComponentClassifier(type, first->index, 1));
    const bool keepsInside = type == QORPolyBoolean::eBooleanIntersection;
    return SUCCEEDED(code) && HasMisplacedTriangleOfSurface(overlay, first->index, keepsInside) ? E_FAIL
                                                                                                : code;
  }

  code = PropagateFromSegmentsTol(overlay.GetOperand(1), type == QORPolyBoolean::eBooleanUnion ? 1 : -1,
                                  type == QORPolyBoolean::eBooleanSubtraction ? -1 : 1, &builder,
                                  /*bothSides=*/true);
  if (SUCCEEDED(code)) code = ClassifyUnreachedFaces(overlay, &builder, BooleanComponentClassifier(type));
  if (FAILED(code)) return code;
  return HasMisplacedTriangle(overlay, type) ? E_FAIL : S_OK;
}

/// Decides about each part into which the curves cut the operands by where it lies, whatever the curves tell
/// about their sides.
HRESULT AddPartsByPlace(QORPolyBodyOverlay& overlay, QORPolyOverlayBodyBuilder& builder, int type,
                        int cutter) {
  ClearProcessedFlag(overlay);
  ResetWindingNumbers(overlay, -1);
  const FloodScope scope(overlay);
  const int surface = cutter == NoCutter ? NoCutter : 1 - cutter;
  const BooleanComponentClassifier classifier(type, surface, 1);
  for (const int k : {0, 1}) {
    if (k == cutter) continue;
    UnreachedShells parts(overlay.GetOperand(k), /*endsAtCurves=*/true);
    // The skin of a box with a hole may claim to bound a volume, but has no inside.
    if (surface == NoCutter && HasGap(overlay.GetOperand(k))) return E_FAIL;
    if (const HRESULT code = parts.AddKept(&builder, classifier); FAILED(code)) return code;
  }
  const bool keepsInside = type == QORPolyBoolean::eBooleanIntersection;
  const bool isWrong = surface == NoCutter ? HasMisplacedTriangle(overlay, type)
                                           : HasMisplacedTriangleOfSurface(overlay, surface, keepsInside);
  return isWrong ? E_FAIL : S_OK;
}

}  // namespace

HRESULT QORPolyOverlayBooleanOperatorTol::Run(QORPolyBodyOverlay& overlay,
                                              const QORMathTransformation* transformation,
                                              QORPolyOverlayDebug* debug) {
  QORPolyBody* result = nullptr;
  const HRESULT code = BuildResult(overlay, transformation, result, debug);
  if (result) result->Release();
  return code;
}

HRESULT QORPolyOverlayBooleanOperatorTol::BuildResult(QORPolyBodyOverlay& overlay,
                                                      const QORMathTransformation* transformation,
                                                      QORPolyBody*& result, QORPolyOverlayDebug* debug) {
  result = nullptr;
  if (overlay.GetNbOperands() != 2) return E_FAIL;
  for (QORPolyOverlayOperand* operand : overlay.GetOperands())
    if (operand->dimensions == 0) operand->AddDimension(3);  // an empty body is an empty solid
  // The rules read the sides of a solid from its triangles, not from the jumps.
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    if (operand->flags & QORPolyOverlayOperand::InsideOut) return E_FAIL;
  const int first = GetHighestDimension(overlay.GetOperand(0)),
            second = GetHighestDimension(overlay.GetOperand(1));
  int cutter = NoCutter;
  if (first == 2 && second == 3 && _type != QORPolyBoolean::eBooleanUnion) cutter = 1;
  if (first == 3 && second == 2 && _type == QORPolyBoolean::eBooleanIntersection) cutter = 0;
  if (cutter == NoCutter && (first != 3 || second != 3)) return S_FALSE;

  using namespace Poly::Overlay::Debug;
  if (debug) debug->BeginStage(eOverlay, eApplyRules);
  std::optional<PlacesBesideCuts> places;
  if (cutter != NoCutter) places.emplace(overlay, 1 - cutter);
  HRESULT code = KeepResultCurves(overlay, _type, cutter);
  if (debug) debug->EndStage(eOverlay, eApplyRules, &overlay, code);
  // The pieces are shaped for the places to which `PostProcessContacts` moves their corners.
  const QORPolyOverlayTriangulatorN::TipPosition positionOfCluster = [](const QORPolyOverlayTip& tip) {
    return GetClusterReferencePosition(const_cast<QORPolyOverlayTip*>(&tip));
  };
  if (SUCCEEDED(code)) code = Triangulate(overlay, &positionOfCluster, debug, /*resolvesCrossings=*/true);
  if (SUCCEEDED(code)) code = PostProcessContacts(overlay, nullptr, debug);
  if (FAILED(code)) return code;
  if (!overlay.AreAllPointsConformal()) return E_FAIL;

  QORSetOfInt operands;
  for (const int index : {0, 1})
    if (index != cutter) operands.Insert(index);
  const bool dimensions[4] = {false, false, cutter != NoCutter, cutter == NoCutter};
  // Where faces nearly lie on each other, as those of a machine part and its near copy do, the curves may
  // contradict each other about their sides.
  for (const auto add : {AddOperands, AddPartsByPlace}) {
    QORPolyOverlayBodyBuilder builder(overlay, transformation, _observer, /*removeSmallCells=*/true, debug);
    builder.SetRefusesNewFaults(cutter == NoCutter);
    builder.SetRemovesFins(cutter == NoCutter);
    if (FAILED(code = builder.BeginBody(operands, dimensions, false, true, false))) return code;
    code = add(overlay, builder, _type, cutter);
    if (SUCCEEDED(code) && places &&
        places->HasMisplaced(overlay, /*keepsInside=*/_type == QORPolyBoolean::eBooleanIntersection))
      code = E_FAIL;
    // Where a triangle has shrunk to a line, its sides lie on each other, and the edge there is one.
    if (SUCCEEDED(code)) code = AddImplicitSegments(overlay, FromTipPoints, /*allPoints=*/true);
    code = FAILED(code) ? builder.AbandonBody(code) : builder.EndBody(result);
    ResetFaceMarks(overlay);
    if (SUCCEEDED(code)) break;
  }
  return code;
}
