// The two fronts that make bodies of the sides of a split.
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayOperandSegmentJumpRule.h"
#include "PolyOverlaySideSelection.h"
#include "PolyOverlaySplitOperationList.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayWindingState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlaySplitterOperatorTol.h"

using namespace PolyOverlay;

namespace {

/// Builds a body of the given dimension from what `select` adds. A solid takes faces of the tool, too.
HRESULT BuildSide(QORPolyBodyOverlay& overlay, QORPolyOverlayBodyBuilder& builder, unsigned operand, int side,
                  int dimension, decltype(&SelectOperandSide) select, bool keepsWholeLumps,
                  QORPolyBody*& result) {
  // Several bodies may be built from the same overlay, so each build starts with fresh winding
  // numbers and clears the face marks when the selection is over.
  ResetWindingNumbers(overlay, -1);
  const bool isClosedByTool = GetHighestDimension(overlay.GetOperand(static_cast<int>(operand))) == 3 &&
                              GetHighestDimension(overlay.GetOperand(1 - static_cast<int>(operand))) == 2;
  QORSetOfInt operands;
  // A surface operand 0 with dimension 2 puts only 0 into the set. A solid operand 0 cut by a
  // surface puts in both, even if a body of dimension 2 is asked for, because faces of the tool
  // are added there too.
  for (const int index : {0, 1})
    if (dimension == 3 || isClosedByTool || index == static_cast<int>(operand)) operands.Insert(index);
  const bool dimensions[4] = {dimension == 0, dimension == 1, dimension == 2, dimension == 3};
  HRESULT code = builder.BeginBody(operands, dimensions, false, true, false);
  if (FAILED(code)) return code;
  code = select(overlay, operand, side, 1, &builder, keepsWholeLumps);
  // Anything but S_OK abandons the body, including the S_FALSE of a selection that does not handle
  // the case. EndBody is the only step here that hands out a result.
  code = code != S_OK ? builder.AbandonBody(code) : builder.EndBody(result);
  ResetFaceMarks(overlay);
  return code;
}

}  // namespace

HRESULT QORPolyOverlaySplitterOperatorTol::Run(QORPolyBodyOverlay& overlay, bool keepContacts,
                                               QORPolyOverlayDebug* debug) const {
  if (_operand > 1 || overlay.GetNbOperands() < 2) return E_FAIL;
  QORPolyOverlayOperand& operand = *overlay.GetOperand(static_cast<int>(_operand));

  using namespace Poly::Overlay::Debug;
  if (debug) debug->BeginStage(eOverlay, eApplyRules);
  // The rule gets the other operand, the one that cuts.
  OperandSegmentJumpRule rule(*overlay.GetOperand(1 - operand.index), keepContacts);
  HRESULT code = ApplyRules(overlay, rule);
  if (debug) debug->EndStage(eOverlay, eApplyRules, &overlay, code);
  if (FAILED(code)) return code;

  const auto cut = [&](auto& what, const QORPolyOverlayOperand* cutOperand) {
    // The pieces are shaped for the places to which `PostProcessContacts` moves their corners.
    const QORPolyOverlayTriangulatorN::TipPosition position = [&](const QORPolyOverlayTip& tip) {
      // The cast only serves the parameter type. `cutOperand` is null when the whole overlay is
      // cut.
      return GetClusterReferencePosition(const_cast<QORPolyOverlayTip*>(&tip), cutOperand);
    };
    code = Triangulate(what, &position, debug, /*resolvesCrossings=*/true);
    return FAILED(code) ? code : PostProcessContacts(what, nullptr, debug);
  };
  // A cut solid is closed with faces of the tool, so the tool needs its pieces as well. For a
  // surface it is enough to cut the operand, unless the whole overlay was asked for.
  const bool cutsBoth = _wholeOverlay || GetHighestDimension(&operand) == 3;
  return cutsBoth ? cut(overlay, nullptr) : cut(operand, &operand);
}

HRESULT QORPolyOverlaySplitterOperatorTol::BuildResult(QORPolyBodyOverlay& overlay,
                                                       const QORMathTransformation* transformation, int side,
                                                       QORPolyBody*& result,
                                                       QORPolyBodyNaryObserver* observer,
                                                       QORPolyOverlayDebug* debug) const {
  // Cleared before the checks, so that the early failure below leaves no stale pointer with the
  // caller.
  result = nullptr;
  if (_operand > 1 || overlay.GetNbOperands() < 2) return E_FAIL;
  const int dimension = GetHighestDimension(overlay.GetOperand(static_cast<int>(_operand)));
  QORPolyOverlayBodyBuilder builder(overlay, transformation, observer, /*removeSmallCells=*/true, debug);
  const bool findsBorders =
      overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::BuilderWithoutConformalOverlay);
  builder.SetUseVertexAndEdgeBuilder(findsBorders);
  // Strict continuation is left off for solids even when the builder looks for borders.
  builder.SetStrictContinuation(findsBorders && dimension < 3);
  return BuildSide(overlay, builder, _operand, side, dimension, SelectOperandSideTol, _keepsWholeLumps,
                   result);
}

namespace PolyOverlay {

HRESULT SplitOperationList::AddOperation(unsigned operand, int side, QORPolyBodyNaryObserver* observer) {
  constexpr std::size_t MaxRequests = 4;
  // A fifth request is refused, and the four before it stay as they are.
  if (_requests.size() == MaxRequests) return E_FAIL;
  _requests.push_back({operand, side, observer});
  return S_OK;
}

HRESULT SplitOperationList::Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                                QORPolyOverlayDebug* debug) {
  HRESULT code = Triangulate(overlay, nullptr, debug);
  if (SUCCEEDED(code)) code = PostProcessContacts(overlay, nullptr, debug);
  if (FAILED(code)) return code;
  // Checked here as well because BuildResults answers the same condition with S_FALSE, which would
  // pass as a success.
  if (!overlay.AreAllPointsConformal()) return E_FAIL;
  QORPolyBody* first = nullptr;
  code = BuildResults(overlay, transformation, first, debug);
  // Run has no way to return a body, so the reference that BuildResults hands over is given back
  // at once.
  if (first) first->Release();
  return code;
}

// Builds one body for each request, in the order in which they were added, and stops at the first
// failure. Only the body of the first request is handed out, with a reference that the caller must
// release.
HRESULT SplitOperationList::BuildResults(QORPolyBodyOverlay& overlay,
                                         const QORMathTransformation* transformation, QORPolyBody*& first,
                                         QORPolyOverlayDebug* debug) const {
  first = nullptr;
  if (!overlay.AreAllPointsConformal()) return S_FALSE;
  zul::SharedPtr<QORPolyBody> ofFirstRequest;
  HRESULT code = S_OK;
  for (const Request& request : _requests) {
    if (request.operand > 1 || overlay.GetNbOperands() < 2) return E_FAIL;
    const int index = static_cast<int>(request.operand);
    // A single request for a solid cut by a surface keeps dimension 3. Two requests on that same
    // solid, or one with a solid as the tool, are built with dimension 2.
    int dimension = GetHighestDimension(overlay.GetOperand(index));
    // Only a surface closes the cut through a solid.
    if (_requests.size() > 1 || (dimension == 3 && GetHighestDimension(overlay.GetOperand(1 - index)) == 3))
      dimension = 2;

    QORPolyOverlayBodyBuilder builder(overlay, transformation, request.observer, /*removeSmallCells=*/false,
                                      debug);
    builder.SetUseVertexAndEdgeBuilder(false);
    QORPolyBody* result = nullptr;
    if (FAILED(code = BuildSide(overlay, builder, request.operand, request.side, dimension, SelectOperandSide,
                                _keepsWholeLumps, result)))
      return code;
    // Attach takes over the reference from the builder, so a body is released at the end of its
    // turn unless it is the first one. That one is also released if a later request fails.
    const auto body = zul::SharedPtr<QORPolyBody>::Attach(result);
    if (&request == &_requests.front()) ofFirstRequest = body;
  }
  // With no requests this hands out null and returns S_OK. Otherwise the code is that of the last
  // request.
  first = ofFirstRequest.Detach();
  return code;
}

}  // namespace PolyOverlay
