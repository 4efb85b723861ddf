/*
 * Combines two bodies in two stages: a run cuts them along each other into one overlay, and each
 * request for a result then selects triangles of that overlay by operation. The overlay is kept
 * between requests, so one run can serve several operations, provided each request leaves its
 * marks reset. Whether the overlay's options ask for iterative construction decides the way:
 * winding numbers and the combine operator, or direct selection of operand sides into a body
 * builder. Both ways pass through the shared check and healing. A result asked for before a
 * successful run gives S_FALSE.
 */
#include "QORPolyBodyCombine.h"

#include "PolyOverlayCheckAndHeal.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayHeldOperands.h"
#include "PolyOverlayImplicitSegments.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlaySideSelection.h"
#include "PolyOverlayStageRuns.h"
#include "PolyOverlaySurfacicSides.h"
#include "PolyOverlayWNSnapshots.h"
#include "PolyOverlayWindingState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayCombineOperator.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlaySplitterOperatorTol.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;
using CellSet = Poly::Set<QORPolyCell*>;

/// One call that hands triangles to the builder, in an overlay that was cut without passes. The sides are
/// those of `SelectOperandSide`, and the sign turns the triangles.
struct Selection {
  unsigned operand;
  int side, sign;
};
// By operation, from 1.
constexpr Selection SelectionsWithRules[4][2] = {
    {{0, -1, 1}, {1, 1, 1}}, {{0, -1, 1}, {1, -1, -1}}, {{0, 1, 1}, {1, 1, -1}}, {{0, 1, 1}, {1, -1, 1}}};
// Operation 2, for example, reads the second row: operand 0 on side -1 as it is, operand 1 on side
// 1 turned over, then operand 0 on side -2 as it is. A side of magnitude 2 is asked of one operand
// per row.
constexpr Selection PlainSelections[4][3] = {{{0, -1, 1}, {1, -1, 1}, {0, 2, 1}},
                                             {{0, -1, 1}, {1, 1, -1}, {0, -2, 1}},
                                             {{0, 1, 1}, {1, -1, -1}, {1, -2, -1}},
                                             {{0, 1, 1}, {1, 1, 1}, {1, 2, 1}}};

/// Gives both operands their winding numbers as far as these do not contradict each other.
HRESULT CollectInconsistentSides(QORPolyBodyOverlay& overlay, int operation, CellSet& cells) {
  // The side to keep of each operand, -1 or 1. For example, eLHSRHS gives {-1, 1}, and eRHSRHS
  // gives {1, 1}.
  const int wantedSides[2] = {
      operation == QORPolyBodyCombine::eLHSRHS || operation == QORPolyBodyCombine::eLHSLHS ? -1 : 1,
      operation == QORPolyBodyCombine::eRHSLHS || operation == QORPolyBodyCombine::eLHSLHS ? -1 : 1};
  // A solid knows its sides everywhere, also on what does not hang together with it.
  QORPolyOverlayWNPropagator solids(overlay, nullptr);
  solids.FlagVolumes = solids.RefuseBorders = true;
  HRESULT code = solids.Run();
  // The inconsistency is looked for in the same patches and sides that were just applied, so the
  // three calls keep this order. A failure for the first operand also skips the second.
  for (int operand = 0; operand < 2 && SUCCEEDED(code); ++operand) {
    std::shared_ptr<ITrianglesPatches> patches;
    SurfacicSides sides;
    code = GetPatchesSide(overlay, operand, patches, sides);
    if (SUCCEEDED(code)) code = AppySide(overlay, operand, wantedSides[operand], *patches, sides);
    if (SUCCEEDED(code)) code = GetInconsistency(overlay, *patches, sides, cells);
  }
  return code;
}

}  // namespace

class QORPolyBodyCombineImpl {
 public:
  HRESULT Run() {
    // The former builder holds a plain pointer to the debug context, so it goes before that
    // context is replaced. An early failure then also leaves no outdated overlay for `GetResult`.
    _builder.reset();
    if (operands.size() < 2) return E_FAIL;
    _debug = NewDebugContext(options);
    if (_debug) _debug->OpenCaptureSeries(QORPolyOverlayDebug::eCombine);
    QORPolyBodyOverlayOptions optionsOfRun = GetOptionsOfRun();
    HRESULT code = BuildOverlay(optionsOfRun);
    // A second attempt, with a tolerance. It needs the overlay of the failed one, since the
    // tolerance is taken from the size of its box, and it has to read that before `BuildOverlay`
    // replaces the builder. A run that was tolerant from the start is not repeated.
    if (FAILED(code) && !optionsOfRun.DoTolerant() && _builder->GetOverlay()) {
      // Slanted faces that lie in one plane do so only up to rounding.
      optionsOfRun.SetOverlayingTolerance(GetBoxScale(*_builder->GetOverlay()));
      optionsOfRun.SetDoTolerant(true);
      optionsOfRun.SetDisableIterativeOverlay(false);
      code = BuildOverlay(optionsOfRun);
    }
    // A pair that cannot be overlaid comes here with S_FALSE and no overlay. The builder is
    // dropped so that a builder, where there is one, implies an overlay; `GetResult` dereferences
    // it on that ground.
    if (FAILED(code) || !_builder->GetOverlay()) {
      _builder.reset();
      return code;
    }
    for (QORPolyOverlayOperand* operand : _builder->GetOverlay()->GetOperands())
      if (operand->dimensions <= QORPolyOverlayOperand::FreeVertices) operand->AddDimension(2);
    return S_OK;
  }

  // A wrong operation is refused with E_FAIL even when there is no overlay. `inconsistent` may be
  // null; it is filled by the winding numbers only, and stays untouched when the body is built
  // from segments.
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer, int operation,
                    CellSet* inconsistent) {
    result = nullptr;
    if (_debug) _debug->TraceGetResult(QORPolyOverlayDebug::eCombine, operation);
    if (operation < QORPolyBodyCombine::eRHSRHS || operation > QORPolyBodyCombine::eBothSides) return E_FAIL;
    if (!_builder) return S_FALSE;
    QORPolyBodyOverlay& overlay = *_builder->GetOverlay();

    // Asks the options of the overlay and not the member, because a run may have switched the
    // passes on for itself.
    const auto build = [&](QORPolyBodyNaryObserver* buildObserver, QORPolyBody*& body) {
      return overlay.GetOptions().DoIterativeConstruction()
                 ? BuildByWindingNumbers(overlay, operation, inconsistent, buildObserver, body)
                 : BuildFromSegments(overlay, operation, buildObserver, body);
    };
    // The overlay was made from the first two operands, so the observer hears of these two only. A
    // builder exists only after a run that found at least two.
    return BuildCheckAndHeal(overlay, std::span(operands).first(2), observer, build, result);
  }

  QORPolyBodyOverlayOptions options;
  PolyOverlay::HeldOperands operands;

 private:
  static bool UsesRules(const QORPolyBodyOverlayOptions& options) {
    return options.DoTolerant() && options.IsOverlayChangeActive(OverlayLevel::WithRules);
  }

  /// The selections by rules are those of surfaces: they keep nothing of two solids, and cap a solid that a
  /// sheet cuts twice. So a solid always takes the passes.
  QORPolyBodyOverlayOptions GetOptionsOfRun() const {
    // Works on a copy, so that a later run starts again from what the caller has set. Reads both
    // operands, and so must come after the check of their number.
    QORPolyBodyOverlayOptions chosen = options;
    if (!options.DoIterativeConstruction() &&
        (QORPolyIsSolidBody(*operands[0].body) == S_OK || QORPolyIsSolidBody(*operands[1].body) == S_OK))
      chosen.SetDisableIterativeOverlay(false);
    return chosen;
  }

  // Replaces the builder in any case, also when it then fails.
  HRESULT BuildOverlay(const QORPolyBodyOverlayOptions& optionsOfRun) {
    // False only when rules apply and the passes are off. The builder then leaves the cutting to
    // the splitter at the end, which works on the whole overlay.
    const bool cutsAtOnce = !UsesRules(optionsOfRun) || optionsOfRun.DoIterativeConstruction();
    _builder = std::make_unique<QORPolyBodyOverlayBuilder>(optionsOfRun, _debug.get());
    const QORPolyBodyOperandInfo &a = operands[0], &b = operands[1];
    HRESULT code = S_FALSE;
    // A wire as second operand is overlaid only on a skin, and only with a tolerance. Any other
    // pair with such a wire starts no run, and the code stays S_FALSE.
    if (QORPolyIsWireBody(*b.body) != S_OK) {
      code = _builder->Run(*a.body, a.transformation, a.tag, *b.body, b.transformation, b.tag, cutsAtOnce);
    } else if (QORPolyIsSkinBody(*a.body) == S_OK && options.DoTolerant()) {
      code = _builder->RunOverlayingEdgeOperand1(*a.body, a.transformation, a.tag, *b.body, b.transformation,
                                                 b.tag);
      // This run takes no `cutsAtOnce`, unlike the one above, so triangulation and contacts are
      // added here when no splitter follows.
      if (SUCCEEDED(code) && cutsAtOnce) code = Triangulate(*_builder->GetOverlay(), nullptr, _debug.get());
      if (SUCCEEDED(code) && cutsAtOnce)
        code = PostProcessContacts(*_builder->GetOverlay(), nullptr, _debug.get());
    }
    if (FAILED(code) || cutsAtOnce || !_builder->GetOverlay()) return code;
    return QORPolyOverlaySplitterOperatorTol(0, /*wholeOverlay=*/true)
        .Run(*_builder->GetOverlay(), false, _debug.get());
  }

  // Borrows the overlay: volumes and winding numbers are cleared on entry, and the multiplicities
  // saved then are put back at the end.
  HRESULT BuildByWindingNumbers(QORPolyBodyOverlay& overlay, int operation, CellSet* inconsistent,
                                QORPolyBodyNaryObserver* observer, QORPolyBody*& result) {
    ClearVolumeAndWN(overlay);
    std::map<QORPolyOverlayFace*, FaceMultInfo> saved;
    RetrieveMultInfo(overlay, saved);
    // Only a partial result has its contradictions collected. This comes before the operator,
    // which then finds the winding numbers already given.
    HRESULT code = inconsistent ? CollectInconsistentSides(overlay, operation, *inconsistent) : S_OK;
    QORPolyOverlayCombineOperator::Status status = QORPolyOverlayCombineOperator::Fine;
    if (SUCCEEDED(code))
      code = QORPolyOverlayCombineOperator(operation, observer)
                 .BuildResult(overlay, _builder->GetTransformation(), result, status, _debug.get());
    // Runs after failures too, so that the next request, perhaps for another operation, does not
    // meet the numbers and kept marks of this one.
    RestoreWNInfo(overlay, saved);
    ResetWindingNumbers(overlay, -1);
    ResetKeptInResult(overlay);
    return code;
  }

  // Fills one skin body from both operands. Once a step has failed the later additions are
  // skipped, but the builder is still closed, by abandoning the body.
  HRESULT BuildFromSegments(QORPolyBodyOverlay& overlay, int operation, QORPolyBodyNaryObserver* observer,
                            QORPolyBody*& result) {
    ResetWindingNumbers(overlay, -1);
    QORPolyOverlayBodyBuilder builder(overlay, _builder->GetTransformation(), observer,
                                      /*removeSmallCells=*/true, _debug.get());
    QORSetOfInt both;
    CollectOperandIds(overlay, both);
    constexpr bool SkinOnly[4] = {false, false, true, false};
    HRESULT code =
        builder.BeginBody(both, SkinOnly, /*rebuildOperand=*/false, /*native=*/true, /*solid=*/false);
    if (SUCCEEDED(code)) code = AddImplicitSegments(overlay, FromTipPoints, /*allPoints=*/false);
    RemoveUselessElements(overlay);

    // Calls `function` once per row entry until one fails; the code of the last call made is what
    // remains.
    const auto select = [&](const auto& selections, const auto& function) {
      for (const Selection& each : selections)
        if (SUCCEEDED(code))
          code = function(overlay, each.operand, each.side, each.sign, &builder, /*keepsWholeLumps=*/false);
    };
    // The tables have four rows, and operation 1 reads row 0, so eBothSides must never index them.
    // It adds no triangles here: its body holds what the implicit segments gave.
    if (operation != QORPolyBodyCombine::eBothSides && UsesRules(overlay.GetOptions()))
      select(SelectionsWithRules[operation - 1], SelectOperandSideTol);
    else if (operation != QORPolyBodyCombine::eBothSides)
      select(PlainSelections[operation - 1], SelectOperandSide);
    code = FAILED(code) ? builder.AbandonBody(code) : builder.EndBody(result);
    // Success without a body becomes S_FALSE, and any other success becomes plain S_OK.
    return FAILED(code) ? code : result ? S_OK : S_FALSE;
  }

  // A run has a debug context of its own, which outlives its builder.
  std::unique_ptr<QORPolyOverlayDebug> _debug;
  // Has to stay declared after the debug context: members are destroyed in reverse order, so the
  // builder goes first.
  std::unique_ptr<QORPolyBodyOverlayBuilder> _builder;  ///< null unless it has an overlay
};

QORPolyBodyCombine::QORPolyBodyCombine(const QORPolyBodyOverlayOptions* options)
    : _implementation(std::make_unique<QORPolyBodyCombineImpl>()) {
  if (options) SetOptions(*options);
}

QORPolyBodyCombine::~QORPolyBodyCombine() = default;

// Brings the choice of passes into line with the tolerance. Without a tolerance the passes are
// switched on; with one, but without IntegratedIterativeBoolean, they are switched off; with both,
// the caller's setting stands.
void QORPolyBodyCombine::SetOptions(const QORPolyBodyOverlayOptions& options) {
  _implementation->options = options;
  if (!options.DoTolerant())
    _implementation->options.SetDisableIterativeOverlay(false);
  else if (!options.IsOverlayChangeActive(OverlayLevel::IntegratedIterativeBoolean))
    _implementation->options.SetDisableIterativeOverlay(true);
}

void QORPolyBodyCombine::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                    int tag) {
  _implementation->operands.Add(body, transformation, tag);
}

void QORPolyBodyCombine::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                    int* tag) {
  _implementation->operands.Add(body, transformation, tag);
}

HRESULT QORPolyBodyCombine::Run() { return _implementation->Run(); }

// Adds the pair behind any operands already held, while the run reads the first two. So it suits
// an object that has been given none.
HRESULT QORPolyBodyCombine::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                int firstTag, const QORPolyBody& second,
                                const QORMathTransformation* secondTransformation, int secondTag) {
  AddOperand(first, firstTransformation, firstTag);
  AddOperand(second, secondTransformation, secondTag);
  return Run();
}

// The operands get the tags 0 and 1, in their order.
HRESULT QORPolyBodyCombine::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                const QORPolyBody& second,
                                const QORMathTransformation* secondTransformation) {
  return Run(first, firstTransformation, 0, second, secondTransformation, 1);
}

HRESULT QORPolyBodyCombine::GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                      int operation) {
  return _implementation->GetResult(result, observer, operation, nullptr);
}

// The code is dropped, so null stands both for a failure and for a result with nothing in it. The
// returned pointer takes over the reference.
zul::SharedPtr<QORPolyBody> QORPolyBodyCombine::GetResult(QORPolyBodyNaryObserver* observer, int operation) {
  QORPolyBody* result = nullptr;
  GetResult(result, observer, operation);
  return BodyPtr::Attach(result);
}

// Adds to `inconsistent` without emptying it first, so cells from an earlier call remain unless
// the caller clears it.
HRESULT QORPolyBodyCombine::GetPartialResult(QORPolyBody*& result, int operation,
                                             Poly::Set<QORPolyCell*>& inconsistent,
                                             QORPolyBodyNaryObserver* observer) {
  return _implementation->GetResult(result, observer, operation, &inconsistent);
}
