// The attempts at healing a body, and the choice between their results.
#include "PolyHWOImpl.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "PolyHWOContacts.h"
#include "PolyHWOEngineOptions.h"
#include "PolyOverlayDebugLine.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyOverlayDiagnosis.h"

namespace Poly::HWO {

namespace {

using Options = QORPolyBodyHealingWithOverlayOptions;

Options InMode(const Options& asked, Options::ContactMode mode, double tolerance) {
  Options options = asked;
  options.SetContactMode(mode);
  options.SetOverlayingTolerance(tolerance);
  return options;
}

HealingAttempt MakeAttempt(const Options& options, bool closesCracks = false) {
  HealingAttempt attempt;
  attempt.options = options;
  attempt.closesCracks = closesCracks;
  return attempt;
}

const char* Describe(const HealingAttempt& attempt) {
  constexpr const char* modes[] = {"cutting what crosses", "merging within the tolerance",
                                   "merging sheets that face each other", "bridging gaps",
                                   "cutting on exact points"};
  const int mode = attempt.options.GetContactMode();
  if (attempt.soundSurface == SoundSurface::Stays) return "leaving the surface as it is";
  if (attempt.closesCracks) return "closing cracks between borders";
  return modes[mode >= 0 && mode < static_cast<int>(std::size(modes)) ? mode : 0];
}

const char* Describe(const HealingRun& run) {
  using Diagnosis = QORPolyBodyOverlayDiagnosis;
  const unsigned error = run.GetFindings().error;
  return run.GetCode() == S_OK                       ? "it has made a sound surface"
         : SUCCEEDED(run.GetCode())                  ? "its result may lack a part"
         : run.GetCode() == E_ABORT                  ? "the caller has stopped it"
         : error == Diagnosis::eTriangulation        ? "it has failed to cut or join the triangles"
         : error == Diagnosis::eOperandNotWatertight ? "it has failed, as the surface encloses nothing"
         : error == Diagnosis::eResultConstruction   ? "it has failed to tell inside and outside"
                                                     : "it has failed, as the body cannot be taken";
}

}  // namespace

Impl::Impl(const Options& options) : _options(options) {
  if (_options.GetContactMode() == Options::ContactBasic) {
    _options.SetDisableIterativeConvergence(true);
    _options.SetDisableIterativeOverlay(true);
  }
  if (QORPolyBodyOverlayDebug::Level() != 0)
    _debug = std::make_shared<QORPolyOverlayDebug>(options.GetDebugOverlay());
}

HRESULT Impl::Run(std::span<const QORPolyBodyOperandInfo> operands) {
  const HRESULT code = StartRun(operands);
  return FAILED(code) ? ReportDone(_progress.get(), code) : ContinueAndEndRun(/*stage=*/0);
}

HRESULT Impl::StartRun(std::span<const QORPolyBodyOperandInfo> operands) {
  _run.reset();
  _nbAttempts = 0;
  _operands.assign(operands.begin(), operands.end());
  _run = Start(GetFirstAttempt());
  _isStarted = SUCCEEDED(_run->GetCode());
  return _run->GetCode();
}

HRESULT Impl::ContinueAndEndRun(int stage) {
  if (!std::exchange(_isStarted, false)) return E_FAIL;
  _run = End(std::move(_run), GetFirstAttempt(), stage);
  // There is no closed solid, so an open hull will do if it lacks nothing.
  if (const HealingAttempt asked = MakeAttempt(_options);
      _run->GetCode() == E_FAIL &&
      asked.options.DoAllowOpenExternalHull() != GetFirstAttempt().options.DoAllowOpenExternalHull()) {
    _run = Attempt(asked);
    if (_run->GetCode() == S_FALSE) _run->SetCode(E_FAIL);
  }
  if (_run->GetCode() == E_FAIL && _options.GetContactMode() == Options::ContactBorderHoleFilling &&
      _run->GetFindings().wasClosed)
    _run = HealWithoutBridges(std::move(_run));
  if (_run->GetFindings().hasCracks && (_run->GetCode() == E_FAIL || _run->GetCode() == S_FALSE))
    _run = CloseCracks(std::move(_run));
  return ReportDone(_progress.get(), _run->GetCode());
}

HealingAttempt Impl::GetFirstAttempt() const {
  HealingAttempt attempt = MakeAttempt(_options);
  if (_options.DoBuildExternalHullVolumes()) attempt.options.SetAllowOpenExternalHull(false);
  return attempt;
}

Impl::RunPtr Impl::Attempt(const HealingAttempt& attempt) {
  return End(Start(attempt), attempt, /*stage=*/0);
}

Impl::RunPtr Impl::Start(const HealingAttempt& attempt) {
  // Each attempt gets so much of the progress that is left.
  constexpr double Share = 0.7, All = 100;
  const double left = All * std::pow(1 - Share, _nbAttempts++);
  const auto progress =
      zul::MakeShared<QORProgressCallback>(_progress.get(), All - left, All - (1 - Share) * left);
  auto run = std::make_unique<HealingRun>(attempt, progress.get(), _debug);
  run->Start(_operands);
  return run;
}

Impl::RunPtr Impl::End(RunPtr run, HealingAttempt attempt, int stage) {
  if (SUCCEEDED(run->GetCode())) run->Continue(stage);
  if (QORPolyBodyOverlayDebug::Level() == 1)
    PolyOverlay::PrintLine(nullptr, "Attempt ", _nbAttempts, ", ", Describe(attempt), ": ", Describe(*run),
                           '.');
  if (FAILED(run->GetCode()) && run->GetCode() != E_ABORT && _options.GetDiagnosis())
    _options.GetDiagnosis()->ReportError(run->GetFindings().error);
  if (!run->GetFindings().crossesByRounding || (run->GetCode() != E_FAIL && run->GetCode() != S_FALSE))
    return run;
  run.reset();
  attempt.soundSurface =
      attempt.soundSurface == SoundSurface::Stays ? SoundSurface::IsCut : SoundSurface::Stays;
  return Attempt(attempt);
}

/// Solids that need no bridge may share walls but for rounding. There, cuts without tolerance come to no end,
/// or leave films. Where a bridge was needed but has failed, the solids stay apart. An open surface would get
/// lids in its gaps.
Impl::RunPtr Impl::HealWithoutBridges(RunPtr bridged) {
  const double tolerance = _options.GetOverlayingTolerance(),
               rounding = RoundingOfFloats * bridged->GetOverlay()->GetBox().GetDiagonal().Norm();
  const bool mayHaveGaps = bridged->GetFindings().mayHaveGaps;
  bridged.reset();
  RunPtr run = Attempt(
      MakeAttempt(InMode(_options, Options::ContactIterativeConvergence, std::min(tolerance, rounding))));
  if (run->GetCode() == S_OK && mayHaveGaps) run->SetCode(S_FALSE);
  return run;
}

/// Sheets in one plane do not face each other, so no bridge closes a crack between them, and where a patch
/// was torn off and has moved sideways, only parts of its border can be bridged. What the search for gaps
/// cuts into the sheets would be in the way there.
Impl::RunPtr Impl::CloseCracks(RunPtr bridged) {
  const bool hasFailed = FAILED(bridged->GetCode());
  const double looseArea = bridged->GetFindings().looseArea;
  if (hasFailed) bridged.reset();
  RunPtr closed = Attempt(MakeAttempt(_options, /*closesCracks=*/true));
  // Patches that were torn off and overlap may cross so flatly that the rounding of each cut makes new
  // contacts. The exact cut comes to an end there. Where already the first cut was too large, as for a
  // hundred triangles that all cross in the middle, it would take minutes.
  if (closed->GetCode() == E_FAIL && hasFailed && !closed->GetFindings().isTangled) {
    closed.reset();
    closed = Attempt(
        MakeAttempt(InMode(_options, Options::ContactExactConformity, _options.GetOverlayingTolerance()),
                    /*closesCracks=*/true));
  }
  // A fin at the crack may be in the way of both, and cost this one a whole solid.
  const bool isWorse = FAILED(closed->GetCode()) ||
                       (closed->GetCode() == S_FALSE && closed->GetFindings().looseArea > looseArea);
  return isWorse && closed->GetCode() != E_ABORT && !hasFailed ? std::move(bridged) : std::move(closed);
}

HRESULT Impl::Build(QORPolyBody*& result, QORPolyBodyNaryObserver* observer) {
  return _run ? _run->Build(result, observer) : S_FALSE;
}

}  // namespace Poly::HWO
