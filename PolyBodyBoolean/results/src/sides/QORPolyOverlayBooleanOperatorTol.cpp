/*
 * Builds the boolean of two operands from their overlay. Rules first choose the curves to keep,
 * then the overlay is triangulated and its contacts are processed. After that, floods from the
 * segments and a classification of the faces they miss pass triangles to a body builder. Two
 * solids can be combined by any of the three operations. A surface and a solid can be combined
 * only in some cases, and then `cutter` is the index of the solid, which trims the surface and
 * adds no faces itself.
 */
#include "QORPolyOverlayBooleanOperatorTol.h"

#include "PolyOverlayBooleanRulesClassifier.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayComponentClassifiers.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayOperandSegmentJumpRule.h"
#include "PolyOverlaySideCheck.h"
#include "PolyOverlaySideSelection.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayUnreachedShells.h"
#include "PolyOverlayWindingState.h"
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

// With a cutter, the jumps at the segments of the solid decide. Between two solids, the rule has
// to see the patches before it is applied.
HRESULT KeepResultCurves(QORPolyBodyOverlay& overlay, int type, int cutter) {
  if (cutter != NoCutter) {
    OperandSegmentJumpRule rule(*overlay.GetOperand(cutter), /*keepChains=*/false);
    return ApplyRules(overlay, rule);
  }
  BooleanRulesClassifier rule(overlay, type);
  for (const QORPolyOverlayPatch* patch : overlay.Patches()) rule.ClassifyPatch(patch);
  return ApplyRules(overlay, rule);
}

HRESULT AddOperands(QORPolyBodyOverlay& overlay, QORPolyOverlayBodyBuilder& builder, int type, int cutter) {
  ClearProcessedFlag(overlay);
  ResetWindingNumbers(overlay, -1);
  // Lives until the function returns, so it spans the floods as well as the classification of the
  // unreached faces.
  const FloodScope scope(overlay);
  for (const int k : {0, 1}) MarkDisconnectedFaces(overlay.GetOperand(k));
  const int firstSide = type == QORPolyBoolean::eBooleanIntersection ? 1 : -1;
  // The comparison serves as an index: cutter 0 gives operand 1, while cutter 1 and `NoCutter`
  // give operand 0. With a cutter, `first` is therefore the surface.
  QORPolyOverlayOperand* const first = overlay.GetOperand(cutter == 0);
  HRESULT code = PropagateFromSegmentsTol(first, firstSide, 1, &builder, /*bothSides=*/true);
  if (FAILED(code)) return code;
  // The solid is not flooded here, so this branch ends after the surface. The check for misplaced
  // triangles runs only if the classification went well.
  if (cutter != NoCutter) {
    code = ClassifyUnreachedFaces(overlay, &builder, BooleanComponentClassifier(type, first->index, 1));
    const bool keepsInside = type == QORPolyBoolean::eBooleanIntersection;
    return SUCCEEDED(code) && HasMisplacedTriangleOfSurface(overlay, first->index, keepsInside) ? E_FAIL
                                                                                                : code;
  }

  // What operand 1 adds to a difference bounds it from the other side, hence the value -1. Union
  // and intersection take its triangles as they are.
  code = PropagateFromSegmentsTol(overlay.GetOperand(1), type == QORPolyBoolean::eBooleanUnion ? 1 : -1,
                                  type == QORPolyBoolean::eBooleanSubtraction ? -1 : 1, &builder,
                                  /*bothSides=*/true);
  if (SUCCEEDED(code)) code = ClassifyUnreachedFaces(overlay, &builder, BooleanComponentClassifier(type));
  if (FAILED(code)) return code;
  return HasMisplacedTriangle(overlay, type) ? E_FAIL : S_OK;
}

}  // namespace

// For callers that need the code but not the body, which is released at once.
HRESULT QORPolyOverlayBooleanOperatorTol::Run(QORPolyBodyOverlay& overlay,
                                              const QORMathTransformation* transformation,
                                              QORPolyOverlayDebug* debug) {
  QORPolyBody* result = nullptr;
  const HRESULT code = BuildResult(overlay, transformation, result, debug);
  if (result) result->Release();
  return code;
}

// `result` stays null on the early returns. `S_FALSE` passes `SUCCEEDED`, so a caller must also
// look at `result` before using it.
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
  // A surface minus a solid has dimensions 2 and 3 and gets cutter 1. A solid minus a surface, or
  // a union of the two, keeps `NoCutter` and ends with `S_FALSE`.
  int cutter = NoCutter;
  if (first == 2 && second == 3 && _type != QORPolyBoolean::eBooleanUnion) cutter = 1;
  if (first == 3 && second == 2 && _type == QORPolyBoolean::eBooleanIntersection) cutter = 0;
  if (cutter == NoCutter && (first != 3 || second != 3)) return S_FALSE;

  using namespace Poly::Overlay::Debug;
  if (debug) debug->BeginStage(eOverlay, eApplyRules);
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
  // Indexed by dimension: a trimmed surface gives a body of dimension 2, two solids give one of
  // dimension 3.
  const bool dimensions[4] = {false, false, cutter != NoCutter, cutter == NoCutter};
  QORPolyOverlayBodyBuilder builder(overlay, transformation, _observer, /*removeSmallCells=*/true, debug);
  builder.SetRefusesNewFaults(cutter == NoCutter);
  builder.SetRemovesFins(cutter == NoCutter);
  if (FAILED(code = builder.BeginBody(operands, dimensions, false, true, false))) return code;
  // No early return from here on: a body that has been begun must be either abandoned or ended,
  // and the marks on the faces are reset in both cases.
  code = AddOperands(overlay, builder, _type, cutter);
  // Where a triangle has shrunk to a line, its sides lie on each other, and the edge there is one.
  if (SUCCEEDED(code)) code = AddImplicitSegments(overlay, FromTipPoints, /*allPoints=*/true);
  code = FAILED(code) ? builder.AbandonBody(code) : builder.EndBody(result);
  ResetFaceMarks(overlay);
  return code;
}
