#pragma once

#include <memory>
#include <span>

#include "PolyHWOHealingRun.h"

namespace Poly::HWO {

/// The engine behind `QORPolyBodyHealingWithOverlay`. It makes attempts, each as a `HealingRun` of its own,
/// and keeps the best one.
class Impl {
 public:
  explicit Impl(const QORPolyBodyHealingWithOverlayOptions& options);

  void SetPolyBodyStatus(int status) { _options.SetStatus(status); }
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }

  HRESULT Run(std::span<const QORPolyBodyOperandInfo> operands);
  /// These two make a single attempt.
  HRESULT StartRun(std::span<const QORPolyBodyOperandInfo> operands);
  HRESULT ContinueAndEndRun(int stage);
  HRESULT Build(QORPolyBody*& result, QORPolyBodyNaryObserver* observer);

  std::shared_ptr<QORPolyBodyOverlay> GetOverlay() const { return _run ? _run->GetOverlay() : nullptr; }
  QORPolyBodyGeoCheckerObserver* GetGeoObserver() const { return _run ? _run->GetGeoObserver() : nullptr; }

 private:
  using Operands = std::span<const QORPolyBodyOperandInfo>;
  using RunPtr = std::unique_ptr<HealingRun>;

  /// Runs the stages, and once more without the cut if that was in vain on a sound surface.
  RunPtr Attempt(Operands operands, HealingAttempt attempt);
  RunPtr RunStages(Operands operands, const HealingAttempt& attempt);
  /// Both come after a run that was meant to bridge gaps, and answer the better one.
  RunPtr HealWithoutBridges(Operands operands, RunPtr bridged);
  RunPtr CloseCracks(Operands operands, RunPtr bridged);

  QORPolyBodyHealingWithOverlayOptions _options;
  std::shared_ptr<QORPolyOverlayDebug> _debug;  ///< null unless somebody watches
  zul::SharedPtr<QORProgressCallback> _progress;
  int _nbAttempts = 0;  ///< of the last `Run`
  RunPtr _run;          ///< null before the first one
};

}  // namespace Poly::HWO
