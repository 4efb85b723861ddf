/*
 * Splits one body by another, in a run that prepares and a later step that builds the side asked
 * for. Run first tries a boolean of plain solids, whose two results are kept ready; if that fails,
 * it makes an overlay, cut in passes or by the builder. GetResult hands out a ready result or lets
 * Build choose between combining, the tolerant rules and a plain split operation. Results built
 * from the overlay share it, so what one side changes there has to be undone or hold for the next
 * side too.
 */
#include "QORPolyBodySplitterImpl.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "PolyOverlayCheckAndHeal.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayCutOperands.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayNonManifoldElements.h"
#include "PolyOverlaySplitOperationList.h"
#include "PolyOverlaySplitSides.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlayWNSnapshots.h"
#include "PolyOverlayWindingState.h"
#include "PolyStoppableStep.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyOverlayFirstPassProcessor.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyOverlayCombineOperator.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlaySplitterOperatorTol.h"

using namespace PolyOverlay;
using Splitter = QORPolyBodySplitter;

namespace {

bool UsesRules(const QORPolyBodyOverlayOptions& options) {
  return options.DoTolerant() && options.IsOverlayChangeActive(OverlayLevel::WithRules);
}

}  // namespace

// Without a tolerance, passes are allowed whatever the caller set. With one, they are switched off
// unless the level has the integrated iterative boolean, and then the caller's choice stands.
void QORPolyBodySplitterImpl::SetOptions(const Splitter::Options& options) {
  _options = options;
  if (!options.DoTolerant())
    _options.SetDisableIterativeOverlay(false);
  else if (!options.IsOverlayChangeActive(OverlayLevel::IntegratedIterativeBoolean))
    _options.SetDisableIterativeOverlay(true);
}

// ---- The run

void QORPolyBodySplitterImpl::DropOverlay() {
  if (_overlay && _debug) _debug->EndOverlay(*_overlay, S_OK);
  _overlay.reset();
}

HRESULT QORPolyBodySplitterImpl::Run(int toolTag) {
  // The old overlay goes first, since its end is reported to the debug context of the run that
  // made it, which is replaced below.
  DropOverlay();
  _boolean.reset();
  _readyResults.clear();
  if (operands.size() != 2) return E_FAIL;
  // The split operand is the one that is not the tool: with the tags 7 and 9, tool 7 gives 1 and
  // tool 9 gives 0. A tag that neither operand has also gives 0, which makes the second one the
  // tool.
  _split = operands[0].tag == toolTag ? 1 : 0;
  _isCutByRules = false;
  _cellsToDivide.Reset();
  _debug = NewDebugContext(_options);
  if (_debug) _debug->OpenCaptureSeries(QORPolyOverlayDebug::eSplitter);
  const HRESULT code = RunWithoutOverlay();
  // A failure other than an abort merely means that an overlay is needed. An abort ends the run.
  return SUCCEEDED(code) || code == E_ABORT ? code : RunOverlay();
}

HRESULT QORPolyBodySplitterImpl::RunWithoutOverlay() {
  const QORPolyBodyBooleanOptions options(_options);
  BooleanAttempt attempt = *PlanAttempt(options, {});
  // A boolean subtracts its second operand, and an observer hears of the two in this order.
  if (attempt.way != BooleanAttempt::WithoutOverlay || isToDivide || !KeepsUntouched() || _split != 0)
    return E_FAIL;
  attempt.isSplit = true;
  _boolean = std::make_unique<QORPolyBodyBooleanImpl>(&options);
  for (const QORPolyBodyOperandInfo& operand : operands)
    _boolean->AddOperand(*operand.body, operand.transformation, operand.tag);
  HRESULT code = _boolean->Make(std::move(attempt));
  // Both sides are built now, because a failure in either can still be answered with an overlay at
  // this point.
  for (const int side : {Splitter::eLHS, Splitter::eRHS})
    if (SUCCEEDED(code)) code = BuildWithoutOverlay(_readyResults[side], nullptr, side);
  if (FAILED(code)) {
    _boolean.reset();
    _readyResults.clear();
  }
  return code;
}

HRESULT QORPolyBodySplitterImpl::BuildWithoutOverlay(zul::SharedPtr<QORPolyBody>& result,
                                                     QORPolyBodyNaryObserver* observer, int side) const {
  // The callback hears no progress.
  const auto question = zul::MakeShared<QORProgressCallback>(progress.get(), 0, 0);
  _boolean->SetProgressCallback(progress ? question.get() : nullptr);
  QORPolyBody* built = nullptr;
  // The split operand comes first, so the left side is what it has in common with the tool, and
  // the right side is what remains of it outside.
  const HRESULT code = _boolean->GetResult(
      built, observer,
      side == Splitter::eLHS ? QORPolyBoolean::eBooleanIntersection : QORPolyBoolean::eBooleanSubtraction);
  result = zul::SharedPtr<QORPolyBody>::Attach(built);
  return code;
}

HRESULT QORPolyBodySplitterImpl::RunOverlay() {
  // A wire cuts nothing but a skin, and only with a tolerance. S_FALSE counts as success but
  // leaves no overlay, so a later GetResult answers S_FALSE as well.
  const bool toolIsWire = QORPolyIsWireBody(*operands[1 - _split].body) == S_OK;
  if (toolIsWire && (QORPolyIsSkinBody(*operands[_split].body) != S_OK || !_options.DoTolerant()))
    return S_FALSE;
  _isWithinRounding = false;
  const HRESULT code = Poly::RunStoppably(progress.get(), [&](QORProgressCallback*) {
    const HRESULT cut =
        !toolIsWire && TakesPasses() ? RunIteratively(/*rounding=*/0) : RunBuilder(toolIsWire);
    return CanRunWithinRounding(cut) ? RunWithinRounding() : cut;
  });
  if (FAILED(code)) {
    DropOverlay();
    return code;
  }
  ApplyDimensionDefault();
  return S_OK;
}

/// The sides of a cut without passes are those of surfaces, so a solid that splits a solid always takes them.
bool QORPolyBodySplitterImpl::TakesPasses() const {
  return _options.DoIterativeConstruction() ||
         (QORPolyIsSolidBody(*operands[0].body) == S_OK && QORPolyIsSolidBody(*operands[1].body) == S_OK);
}

void QORPolyBodySplitterImpl::ApplyDimensionDefault() {
  // An operand with nothing above free vertices on record is given dimension 2, because Build
  // combines only operands that have faces.
  for (QORPolyOverlayOperand* operand : _overlay->GetOperands())
    if (operand->dimensions <= QORPolyOverlayOperand::FreeVertices) operand->AddDimension(2);
}

bool QORPolyBodySplitterImpl::CanRunWithinRounding(HRESULT code) const {
  // The overlay has to be there because the rounding is taken from it, and the flag limits a run
  // to one such attempt.
  return FAILED(code) && code != E_ABORT && _overlay && TakesPasses() && !_options.DoTolerant() &&
         !_isWithinRounding;
}

HRESULT QORPolyBodySplitterImpl::RunWithinRounding() {
  // The scale is read before the overlay goes. The flag is set before the new attempt, so that a
  // failure there does not lead to a third one.
  const double rounding = GetBoxScale(*_overlay);
  DropOverlay();
  _isWithinRounding = true;
  return RunIteratively(rounding);
}

HRESULT QORPolyBodySplitterImpl::RunIteratively(double rounding) {
  const QORMathTransformation* frame = nullptr;
  // The changes go into a copy, so the options of the object still say whether a tolerance was
  // asked for. Build reads the options of the overlay instead.
  const auto options = std::make_shared<QORPolyBodyOverlayOptions>(_options);
  options->SetDisableIterativeOverlay(false);
  if (rounding > 0) {
    options->SetDoTolerant(true);
    options->SetOverlayingTolerance(rounding);
  }
  HRESULT code = ComputeOverlayRange(options, operands, _overlay, frame, _debug.get());
  if (FAILED(code)) return code;
  InitializeMultiplicities(*_overlay, /*volumesOnly=*/false);
  ApplyDimensionDefault();
  // The cells are chosen before the cut, since the conditions below ask about them while the
  // passes run.
  _cellsToDivide.Initialize(*_overlay, isToDivide);

  QORPolyBodyOverlayIterativeBuilder passes(*_overlay);
  if (!_cellsToDivide.AreAll()) {
    using FirstPass = QORPolyBodyOverlayIterativeBuilder::FirstPassProcessor;
    // One cell to divide is enough: if only cell 12 is, the pair of 12 and 40 counts and the pair
    // of 13 and 40 does not.
    const auto divides = [this](const auto& a, const auto& b) {
      return _cellsToDivide.IsToDivide(a.cellId) || _cellsToDivide.IsToDivide(b.cellId);
    };
    const auto areOfOneOperand = [this](const auto& a, const auto& b) {
      return _overlay->GetCell(a.cellId)->operand == _overlay->GetCell(b.cellId)->operand;
    };
    const auto firstPass = std::make_shared<FirstPass>(false);
    firstPass->SetContactCondition(FirstPass::TriangleCondition(divides));
    firstPass->SetContactCondition(FirstPass::TipCondition(divides));
    passes.SetPassProcessor(firstPass);
    // The lambdas are captured by value, because the passes run after this block has ended and
    // references to them would dangle. Unlike the conditions of the first pass, these also let
    // through pairs within one operand.
    passes.conditions.tipPair = [=](const Tip& a, const Tip& b) {
      return areOfOneOperand(a, b) || divides(a, b);
    };
    passes.conditions.trianglePair = [this, areOfOneOperand](const Triangle& a, const Triangle& b) {
      return areOfOneOperand(a, b) || IsActifIterativePass(a) || IsActifIterativePass(b);
    };
  }
  code = CutOperands(*_overlay, passes, _debug.get());
  return FAILED(code) ? code : AddNonManifoldElements(*_overlay);
}

bool QORPolyBodySplitterImpl::IsActifIterativePass(const Triangle& triangle) const {
  // A triangle counts as soon as one member of its permanent cluster belongs to a cell to divide,
  // even if its own cell is to be left alone. Its own cell is asked last.
  for (const QORPolyOverlayTriangle* member : GetPermanentCluster(FindTriangle(*_overlay, triangle)))
    if (_cellsToDivide.IsToDivide(*member->cell)) return true;
  return _cellsToDivide.IsToDivide(triangle.cellId);
}

HRESULT QORPolyBodySplitterImpl::RunBuilder(bool toolIsWire) {
  // With the rules, the cut is left to BuildByRules, whose operator cuts the overlay when the
  // first result is asked for.
  const bool cutsAtOnce = !UsesRules(_options);
  _options.SetDisableIterativeOverlay(true);
  QORPolyBodyOverlayBuilder builder(_options, _debug.get());
  const QORPolyBodyOperandInfo &a = operands[0], &b = operands[1];
  // A wire that comes first is laid onto the faces like any other operand.
  const bool laysSecond = toolIsWire && _split == 0;
  HRESULT code = laysSecond ? builder.RunOverlayingEdgeOperand1(*a.body, a.transformation, a.tag, *b.body,
                                                                b.transformation, b.tag)
                            : builder.Run(*a.body, a.transformation, a.tag, *b.body, b.transformation, b.tag,
                                          cutsAtOnce);
  // The overlay is stored before the code is checked, so that after a failure RunOverlay can drop
  // it and the debug context hears of its end.
  _overlay = builder.GetOverlay();
  // The call that lays edges takes no cutsAtOnce, so the triangulation and the contacts follow
  // here, unless the rules will do the cutting.
  if (FAILED(code) || !laysSecond || !cutsAtOnce) return code;
  code = Triangulate(*_overlay, nullptr, _debug.get());
  return FAILED(code) ? code : PostProcessContacts(*_overlay, nullptr, _debug.get());
}

// ---- The results

HRESULT QORPolyBodySplitterImpl::GetResult(QORPolyBody*& result, Splitter::Status& status,
                                           QORPolyBodyNaryObserver* observer, int side) {
  result = nullptr;
  if (_debug) _debug->TraceGetResult(QORPolyOverlayDebug::eSplitter, side);
  if (side != Splitter::eLHS && side != Splitter::eRHS && side != Splitter::eBothSides) return E_FAIL;
  if (_boolean && side != Splitter::eBothSides) {
    // A ready body is given out once, and a second request for the same side builds it again. A
    // request with an observer also builds anew, since the ready body was made without one and the
    // observer would hear nothing.
    const auto ready = _readyResults.extract(side);
    zul::SharedPtr<QORPolyBody> built = ready ? ready.mapped() : nullptr;
    if (!ready || observer)
      if (const HRESULT code = BuildWithoutOverlay(built, observer, side); FAILED(code)) return code;
    // No body without a failure means an empty side, which is reported as S_FALSE.
    status = built ? Splitter::eFine : Splitter::eEmptyResult;
    result = built.Detach();
    return result ? S_OK : S_FALSE;
  }
  // Both sides in one body need an overlay, which is made at the first such request and kept. The
  // boolean stays as well and goes on answering for single sides.
  if (_boolean && !_overlay)
    if (const HRESULT code = RunOverlay(); FAILED(code)) return code;
  if (!_overlay) return S_FALSE;
  const HRESULT code = Poly::RunStoppably(
      progress.get(), [&](QORProgressCallback*) { return Build(result, status, observer, side); });
  if (code == E_ABORT) DropOverlay();  // It may be half prepared.
  return code;
}

HRESULT QORPolyBodySplitterImpl::Build(QORPolyBody*& result, Splitter::Status& status,
                                       QORPolyBodyNaryObserver* observer, int side) {
  const QORPolyBodyOverlayOptions& options = _overlay->GetOptions();
  const auto hasFaces = [&](int operand) {
    return _overlay->GetOperand(operand)->dimensions >= QORPolyOverlayOperand::FreeFaces;
  };
  // Combining has precedence and needs passes as well as faces in both operands. The rules come
  // before the check for conformal points, which applies only to the other two ways.
  const bool combines = options.DoIterativeConstruction() && hasFaces(0) && hasFaces(1);
  if (!combines && UsesRules(options)) return BuildByRules(result, observer, side);
  if (!_overlay->AreAllPointsConformal()) {
    if (_debug) _debug->ReportFailure(QORPolyOverlayDebug::eNotConformal);
    return E_FAIL;
  }
  if (combines) {
    HRESULT code = BuildByCombining(result, status, observer, side);
    if (!CanRunWithinRounding(code)) return code;
    // This replaces the overlay, and with it the options that the reference above was taken from,
    // so that reference must not be read from here on.
    code = RunWithinRounding();
    if (SUCCEEDED(code)) return BuildByCombining(result, status, observer, side);
    DropOverlay();
    return code;
  }
  SplitOperationList splitter(_split, side, observer);
  splitter.SetKeepWholeLumps(KeepsUntouched());
  return splitter.BuildResults(*_overlay, operands[0].transformation, result, _debug.get());
}

HRESULT QORPolyBodySplitterImpl::BuildByRules(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                              int side) {
  QORPolyOverlaySplitterOperatorTol splitter(_split, /*wholeOverlay=*/false);
  splitter.SetKeepWholeLumps(KeepsUntouched());
  // The overlay is cut once for all results: exchange gives false the first time, so the operator
  // runs, and true from then on, so only the building is repeated.
  if (!std::exchange(_isCutByRules, true))
    if (const HRESULT code = splitter.Run(*_overlay, side == Splitter::eBothSides, _debug.get());
        FAILED(code)) {
      DropOverlay();  // It may be half cut.
      return code;
    }
  const auto build = [&](QORPolyBodyNaryObserver* stepObserver, QORPolyBody*& built) {
    return splitter.BuildResult(*_overlay, operands[0].transformation, side, built, stepObserver,
                                _debug.get());
  };
  return BuildCheckAndHeal(*_overlay, operands, observer, build, result);
}

HRESULT QORPolyBodySplitterImpl::BuildByCombining(QORPolyBody*& result, Splitter::Status& status,
                                                  QORPolyBodyNaryObserver* observer, int side) {
  const bool preparesSides = _options.IsSplitterChangeActive(SplitterLevel::SplitWithCellsToDivide);
  SplitSides sides(*_overlay, _split, _cellsToDivide, KeepsUntouched(), _debug.get());
  // Set at the start, so that a return before the combine operator has run reports a failure.
  status = Splitter::eFailed;
  ClearVolumeAndWN(*_overlay);
  if (const HRESULT code = preparesSides ? sides.ComputeSplittedOperandWNAndVolume() : S_OK; FAILED(code))
    return code;

  // The snapshot comes after the split operand has got its own winding numbers, which are to stay,
  // and before ComputeWNAndMult, whose changes depend on the side. Going back to it lets the same
  // overlay answer for the left side and then for the right.
  std::map<QORPolyOverlayFace*, FaceMultInfo> saved;
  RetrieveMultInfo(*_overlay, saved);
  const auto restore = [&] {
    RestoreWNInfo(*_overlay, saved);
    ClearVolumeAndWN(*_overlay);
    ResetKeptInResult(*_overlay);
  };
  HRESULT code = preparesSides ? sides.ComputeWNAndMult(side) : S_OK;
  if (FAILED(code)) restore();  // Nothing is built on half of the preparation.

  // Without the preparation the combine operator finds the sides itself, but only where everything has been
  // cut.
  if (SUCCEEDED(code) || _cellsToDivide.AreAll()) {
    // If the preparation failed but all cells are to be divided, the operator works on the
    // restored overlay, and its code replaces that of the failure.
    QORPolyOverlayCombineOperator combine(_split, side, observer);
    combine.SetDefaultSide(KeepsUntouched());
    QORPolyOverlayCombineOperator::Status reported = QORPolyOverlayCombineOperator::Fine;
    code = combine.BuildResult(*_overlay, operands[0].transformation, result, reported, _debug.get());
    // The cast relies on both enumerations having the same values.
    status = static_cast<Splitter::Status>(reported);
  }
  restore();
  return code;
}
