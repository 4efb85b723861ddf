#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyHWOHealingRun.h"

namespace Poly::HWO {

/// The engine behind `QORPolyBodyHealingWithOverlay`. It makes attempts, each as a `HealingRun` of its own,
/// and keeps the best one.
class Impl {
 public:
  explicit Impl(const QORPolyBodyHealingWithOverlayOptions& options);

  void SetPolyBodyStatus(int status) { _options.SetStatus(status); }
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }

  /// Makes the next two calls.
  HRESULT Run(std::span<const QORPolyBodyOperandInfo> operands);
  HRESULT StartRun(std::span<const QORPolyBodyOperandInfo> operands);
  /// `stage` is for the first attempt. The others search for all crossings themselves.
  HRESULT ContinueAndEndRun(int stage);
  HRESULT Build(QORPolyBody*& result, QORPolyBodyNaryObserver* observer);

  std::shared_ptr<QORPolyBodyOverlay> GetOverlay() const { return _run ? _run->GetOverlay() : nullptr; }
  QORPolyBodyGeoCheckerObserver* GetGeoObserver() const { return _run ? _run->GetGeoObserver() : nullptr; }

 private:
  using RunPtr = std::unique_ptr<HealingRun>;

  /// Looks for closed solids, even where the hull may stay open.
  HealingAttempt GetFirstAttempt() const;
  RunPtr Attempt(const HealingAttempt& attempt);
  RunPtr Start(const HealingAttempt& attempt);
  /// Runs the stages, and once more without the cut if that was in vain on a sound surface.
  RunPtr End(RunPtr run, HealingAttempt attempt, int stage);
  /// Both come after a run that was meant to bridge gaps, and answer the better one.
  RunPtr HealWithoutBridges(RunPtr bridged);
  RunPtr CloseCracks(RunPtr bridged);

  QORPolyBodyHealingWithOverlayOptions _options;
  std::shared_ptr<QORPolyOverlayDebug> _debug;  ///< null unless somebody watches
  zul::SharedPtr<QORProgressCallback> _progress;
  std::vector<QORPolyBodyOperandInfo> _operands;
  int _nbAttempts = 0;      ///< at these operands
  bool _isStarted = false;  ///< and has not come to its end
  RunPtr _run;              ///< null before the first one
};

}  // namespace Poly::HWO
