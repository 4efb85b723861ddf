#include "QORPolyBodyNaryCombine.h"

#include <optional>
#include <sstream>
#include <vector>

#include "PolyHWOPatches.h"
#include "PolyHWOWindingNumbers.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayCutOperands.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayHeldOperands.h"
#include "PolyOverlayNaryCombineBuilders.h"
#include "PolyOverlayPatchOrientation.h"
#include "PolyOverlayVolumeConsistencyRepairOperator.h"
#include "PolyOverlayWindingState.h"
#include "PolyStoppableStep.h"
#include "QORPolyBodyBoolean.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOnePassProcessor.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayWNPropagator.h"
#include "QORProgressCallback.h"
#include "QORZULOverlayLevels.h"

using namespace PolyOverlay;

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;
using Options = QORPolyBodyNaryCombine::Options;
using Operands = std::span<const QORPolyBodyOperandInfo>;
using Passes = QORPolyBodyOverlayIterativeBuilder;

/// One overlay, from the operands to a body. Each step returns the first failure so far.
class CombineRun {
 public:
  CombineRun(std::shared_ptr<Options> options, Operands operands, QORPolyOverlayDebug* debug)
      : _debug(debug) {
    _code = ComputeOverlayRange(std::move(options), operands, _overlay, _frame, debug);
    if (SUCCEEDED(_code)) InitializeMultiplicities(*_overlay, /*volumesOnly=*/true);
  }
  ~CombineRun() {
    if (_debug && _overlay) _debug->EndOverlay(*_overlay, _code);
  }
  QORPolyBodyOverlay& GetOverlay() const { return *_overlay; }
  /// Returns that of coordinates as large as those of the operands.
  double GetRounding() const { return _overlay ? GetBoxScale(*_overlay) : 0; }

  /// Without a processor the operands are taken one at a time.
  HRESULT Cut(std::shared_ptr<Passes::PassProcessor> processor, QORProgressCallback* progress) {
    if (FAILED(_code)) return _code;
    Passes passes(*_overlay);
    passes.SetProgressCallback(progress);
    if (processor) passes.SetPassProcessor(std::move(processor));
    _code = CutOperands(*_overlay, passes, _debug);
    return SUCCEEDED(_code) && !_overlay->AreAllPointsConformal() ? _code = E_FAIL : _code;
  }

  HRESULT CutExactly(QORProgressCallback& progress) {
    if (SUCCEEDED(_code) && !progress.SetProgress(0, 1)) _code = E_ABORT;
    if (SUCCEEDED(_code)) _code = CutOnExactPoints(*_overlay, /*onlyBetween=*/false, _debug);
    return _code;
  }

  /// Mends volumes that the cutting has left unclosed or covered twice, if the numbers contradict each other.
  /// Not before, since the repair takes solids whose shells touch but for rounding for such volumes.
  HRESULT ComputeWindingNumbersOrRepair(bool allSpacePartitionAsVolume) {
    if (FAILED(_code) || SUCCEEDED(ComputeWindingNumbers(allSpacePartitionAsVolume))) return _code;
    ClearVolumeAndWN(*_overlay);
    VolumeConsistencyRepairOperator repair(*_overlay);
    if (FAILED(repair.DetectAndRepair()) || FAILED(repair.Run())) return _code;
    _code = S_OK;
    return ComputeWindingNumbers(allSpacePartitionAsVolume);
  }

  HRESULT ComputeWindingNumbers(bool allSpacePartitionAsVolume) {
    if (FAILED(_code)) return _code;
    QORPolyOverlayWNPropagator propagator(*_overlay, _debug);
    propagator.FlagVolumes = propagator.RefuseBorders = true;
    _code = allSpacePartitionAsVolume ? propagator.ComputeAllOperands() : propagator.Run();
    if (SUCCEEDED(_code) && allSpacePartitionAsVolume)
      _code = Poly::HWO::SetWNForAllSpacePartition(*_overlay);
    return _code;
  }

  HRESULT Build(QORPolyOverlayOperatorBodyBuilder&& builder, QORPolyBodyNaryObserver* observer,
                BodyPtr& result) {
    QORPolyBody* body = nullptr;
    if (SUCCEEDED(_code)) _code = builder.Run(*_overlay, _frame, observer, body);
    result = BodyPtr::Attach(body);
    return _code;
  }

 private:
  QORPolyOverlayDebug* _debug;
  std::shared_ptr<QORPolyBodyOverlay> _overlay;
  const QORMathTransformation* _frame = nullptr;
  HRESULT _code;
};

void DescribeOptions(std::ostream& text, const Options& options) {
  DescribeLevel(text, options.GetSoftwareConfiguration());
  if (options.DoKeepExternalSurfaces()) text << "Keep external surface\n";
  if (options.DoKeepFull(2, 3)) text << "Keep all inner surface\n";
  if (options.DoKeepDividing(2)) text << "Keep dividing surface\n";
  if (options.DoBuildTopoConsistentFiliation()) text << "Consistent topo filiation build\n";
}

}  // namespace

class QORPolyBodyNaryCombineImpl {
 public:
  HRESULT Run() {
    if (!options) return E_FAIL;
    _debug = NewDebugContext(*options);
    if (_debug) {
      std::ostringstream description;
      DescribeOptions(description, *options);
      _debug->OpenCaptureSeries(QORPolyOverlayDebug::eNaryCombine, description);
    }
    BodyPtr body;
    const bool isAtOnce =
        operands.size() > 1 && options->IsNaryCombineChangeActive(NaryCombineLevel::NaryCombineAllAtOnce);
    const HRESULT code = isAtOnce ? CombineAllAtOnce(body) : BinaryCombine(body);
    _debug.reset();
    if (FAILED(code)) return code;
    result = body;
    return S_OK;
  }

  std::optional<Options> options;
  PolyOverlay::HeldOperands operands;
  QORPolyBodyNaryObserver* observer = nullptr;
  zul::SharedPtr<QORProgressCallback> progress;
  BodyPtr result;

 private:
  static constexpr double ShareOfCutting = 70;

  /// The ways to cut all operands along each other.
  enum class Way {
    WithoutOverlay,  ///< as a boolean of two bodies begins, for plain solids and requests
    InPasses,
    OneByOne,              ///< in passes, of which the first adds one operand after the other
    ExactlyIfSound,        ///< on exact points; fails if the result crosses itself once it is rounded
    WithinRounding,        ///< in passes, taking for equal what differs by rounding only
    WithoutOverlayAtLast,  ///< as a boolean of two bodies ends, for plain solids: takes what comes
    Exactly                ///< on exact points, and takes what comes
  };

  /// Without a tolerance, these are the attempts of a boolean. Slanted faces that lie in one plane do so only
  /// up to rounding, and cut on exact points they leave slivers that cross each other. The passes that follow
  /// then need not come to an end, but exact points do. Where enclosed spaces count as material, the passes
  /// go first: exact points can leave slits between such faces, through which these spaces are open.
  ///
  /// With a tolerance, a first pass over all operands ties many points at once where several of them meet,
  /// and can fail there. Adding one by one is slower, and fails elsewhere.
  HRESULT CombineAllAtOnce(BodyPtr& body) {
    const std::vector<Way> ways =
        options->DoTolerant() ? std::vector{Way::InPasses, Way::OneByOne}
        : options->DoAllSpacePartitionAsVolume()
            ? std::vector{Way::WithinRounding, Way::Exactly}
            : std::vector{Way::WithoutOverlay, Way::ExactlyIfSound, Way::WithinRounding,
                          Way::WithoutOverlayAtLast, Way::Exactly};
    HRESULT code = E_FAIL;
    Refusal refusal = Refusal::None;
    zul::SharedPtr<QORProgressCallback> rest = progress;
    for (const Way way : ways) {
      // An overlay on exact points leaves the same slivers.
      if (way == Way::ExactlyIfSound && refusal == Refusal::Result) continue;
      code = way == Way::WithoutOverlay || way == Way::WithoutOverlayAtLast
                 ? UniteWithoutOverlay(way, rest.get(), body, refusal)
                 : RunAllAtOnce(way, rest.get(), body);
      if (SUCCEEDED(code) || code == E_ABORT) break;
      rest = zul::MakeShared<QORProgressCallback>(rest.get(), ShareOfCutting, 100);
    }
    if (observer && FAILED(code)) {  // A run that fails early has told it nothing.
      observer->Begins(operands);
      observer->Ends(code);
    }
    return code;
  }

  HRESULT UniteWithoutOverlay(Way way, QORProgressCallback* whole, BodyPtr& body, Refusal& refusal) const {
    const QORPolyBodyBooleanOptions booleanOptions(*options);
    BooleanAttempt attempt = *PlanAttempt(booleanOptions, {});
    if (attempt.way != BooleanAttempt::WithoutOverlay) return E_FAIL;
    attempt.isCombine = true;
    attempt.isBeforeExactPoints = way == Way::WithoutOverlay;
    QORPolyBodyBooleanImpl boolean(&booleanOptions);
    for (const auto& [operand, transformation, tag] : operands)
      boolean.AddOperand(*operand, transformation, tag);
    boolean.SetProgressCallback(whole);
    QORPolyBody* united = nullptr;
    HRESULT code = boolean.Make(std::move(attempt));
    if (SUCCEEDED(code)) code = boolean.GetResult(united, observer, QORPolyBoolean::eBooleanUnion);
    body = BodyPtr::Attach(united);
    refusal = boolean.GetReports().back().refusal;
    return code;
  }

  HRESULT RunAllAtOnce(Way way, QORProgressCallback* whole, BodyPtr& body) {
    const auto used = std::make_shared<Options>(*options);
    const bool isExact = way == Way::ExactlyIfSound || way == Way::Exactly;
    used->SetDoTolerant(!isExact);
    CombineRun run(used, operands, _debug.get());
    if (way == Way::WithinRounding) used->SetOverlayingTolerance(run.GetRounding());
    return Poly::RunStoppably(whole, [&](QORProgressCallback* relay) {
      const auto cutting = zul::MakeShared<QORProgressCallback>(relay, 0, ShareOfCutting);
      const auto processor = way == Way::OneByOne ? nullptr : std::make_shared<Passes::OnePassProcessor>();
      HRESULT code = isExact ? run.CutExactly(*cutting) : run.Cut(processor, cutting.get());
      const auto isInContact = [](const QORPolyOverlayCell& cell) {
        return (cell.operand->flags & QORPolyOverlayOperand::InContact) != 0;
      };
      if (SUCCEEDED(code))
        code = ReconcilePatchOrientation(run.GetOverlay(), isInContact, {}, nullptr, /*flipByMajority=*/false,
                                         nullptr, _debug.get());
      if (SUCCEEDED(code)) code = run.ComputeWindingNumbers(used->DoAllSpacePartitionAsVolume());
      if (FAILED(code)) return code;
      NaryBuilder builder(_debug.get(), used->DoKeepExternalSurfaces());
      builder.SetRefuseRoundedCrossings(way == Way::ExactlyIfSound);
      return run.Build(std::move(builder), observer, body);
    });
  }

  HRESULT BinaryCombine(BodyPtr& body) {
    std::optional<QORPolyBodyNaryObserverConcatenator> adapter;
    if (observer) adapter.emplace(observer).Begins(operands);
    HRESULT code = S_OK;
    QORPolyBodyOperandInfo running = operands.empty() ? QORPolyBodyOperandInfo() : operands.front();
    const double share = 100.0 / std::max<double>(1, operands.size() - 1.0);
    for (std::size_t next = 1; next < operands.size() && SUCCEEDED(code); ++next) {
      const auto stepProgress =
          zul::MakeShared<QORProgressCallback>(progress.get(), (next - 1) * share, next * share);
      const QORPolyBodyOperandInfo pair[] = {running, operands[next]};
      BodyPtr united;
      code = Poly::RunStoppably(stepProgress.get(), [&](QORProgressCallback* relay) {
        return RunStep(pair, next + 1 == operands.size(), adapter ? adapter->LocalObserver() : nullptr,
                       *relay, united);
      });
      if (FAILED(code)) break;
      if (adapter && united) {
        adapter->FlushLocalOperand(running.tag);
        running.tag = adapter->GetTagOfLocalResult();
      }
      body = united ? united : QORPolyBody::NewNative();
      running.body = body.get();
      if (!stepProgress->SetProgress(100, 100)) code = E_ABORT;
    }
    if (adapter && body && SUCCEEDED(code)) adapter->Result(body.get(), running.transformation);
    if (adapter) adapter->Ends(code);
    return code;
  }

  HRESULT RunStep(Operands pair, bool isLast, QORPolyBodyNaryObserver* stepObserver,
                  QORProgressCallback& stepProgress, BodyPtr& united) const {
    if (GetZULLevel(options->GetSoftwareConfiguration(), "") <
        QORZULVersionLevel_Velpoid_ActivatePolyVolumeMode)
      return RunBoolean(pair, stepObserver, stepProgress, united);

    // A face that divides or encloses nothing yet may do so together with a later operand.
    Options stepOptions = *options;
    if (!isLast && (options->DoKeepDividing(2) || options->DoAllSpacePartitionAsVolume())) {
      stepOptions.SetKeepExternalSurfaces(true);
      stepOptions.SetKeepFull(2, 3, true);
    }
    CombineRun run(std::make_shared<Options>(stepOptions), pair, _debug.get());
    if (SUCCEEDED(run.Cut(nullptr, &stepProgress)) && isLast) {
      Poly::HWO::ReconcileOrientation(run.GetOverlay(), {}, nullptr, _debug.get());
      run.ComputeWindingNumbersOrRepair(options->DoAllSpacePartitionAsVolume());
    } else {
      run.ComputeWindingNumbers(false);
    }
    return run.Build(BinaryBuilder(_debug.get(), stepOptions.DoKeepExternalSurfaces()), stepObserver, united);
  }

  HRESULT RunBoolean(Operands pair, QORPolyBodyNaryObserver* stepObserver, QORProgressCallback& stepProgress,
                     BodyPtr& united) const {
    const QORPolyBodyBooleanOptions booleanOptions(*options);
    QORPolyBodyBoolean boolean(&booleanOptions);
    for (const QORPolyBodyOperandInfo& operand : pair)
      boolean.AddOperand(*operand.body, operand.transformation, operand.tag);
    boolean.SetProgressCallback(&stepProgress);
    QORPolyBody* body = nullptr;
    HRESULT code = boolean.Run();
    if (SUCCEEDED(code)) code = boolean.GetResult(body, stepObserver, QORPolyBoolean::eBooleanUnion);
    united = BodyPtr::Attach(body);
    return code;
  }

  std::unique_ptr<QORPolyOverlayDebug> _debug;  ///< during a run that somebody watches
};

QORPolyBodyNaryCombine::QORPolyBodyNaryCombine()
    : _implementation(std::make_unique<QORPolyBodyNaryCombineImpl>()) {}
QORPolyBodyNaryCombine::~QORPolyBodyNaryCombine() = default;

void QORPolyBodyNaryCombine::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                        int tag) {
  _implementation->operands.Add(body, transformation, tag);
}

void QORPolyBodyNaryCombine::AddPolyBody(const QORPolyBody& body,
                                         const QORMathTransformation* transformation) {
  AddOperand(body, transformation, static_cast<int>(_implementation->operands.size()));
}

void QORPolyBodyNaryCombine::SetOptions(const QORPolyBodyOverlayOptions& options) {
  SetOptions(Options(options));
}
void QORPolyBodyNaryCombine::SetOptions(const Options& options) { _implementation->options = options; }

void QORPolyBodyNaryCombine::SetSurfacicMode(bool on) {
  if (!_implementation->options) _implementation->options.emplace();
  _implementation->options->SetKeepExternalSurfaces(on);
}

void QORPolyBodyNaryCombine::SetObserver(QORPolyBodyNaryObserver* observer) {
  _implementation->observer = observer;
}
void QORPolyBodyNaryCombine::SetProgressCallback(QORProgressCallback* progress) {
  _implementation->progress = progress;
}

HRESULT QORPolyBodyNaryCombine::Run() { return _implementation->Run(); }

HRESULT QORPolyBodyNaryCombine::GetResult(QORPolyBody*& result) const {
  result = GetResult().Detach();
  return result ? S_OK : E_FAIL;
}

zul::SharedPtr<QORPolyBody> QORPolyBodyNaryCombine::GetResult() const {
  const QORPolyBodyNaryCombineImpl& combine = *_implementation;
  if (combine.observer && combine.result)
    combine.observer->Result(combine.result.get(), combine.operands.front().transformation);
  return combine.result;
}
