/*
 * Carries the healing options along with an overlay's own options and derives from them the
 * tolerances and switches that the healing steps ask for. The queries also accept an overlay with
 * other options, and then answer with null or false.
 */
#include "PolyHWOEngineOptions.h"

#include <algorithm>

#include "QORPolyBodyOverlay.h"
#include "QORTolerance.h"

namespace Poly::HWO {

// The pointer must not be null. The base is built first, so the options are read before the
// pointer is moved into the member.
EngineOptions::EngineOptions(std::shared_ptr<QORPolyBodyHealingWithOverlayOptions> healingOptions)
    : QORPolyBodyOverlayOptions(*healingOptions), _healingOptions(std::move(healingOptions)) {
  UpdateLevel();
  SetDisableDecimation(true);
}

void EngineOptions::UpdateLevel() {
  QORPolyBodyOverlayOptions::UpdateLevel();
  _healingLevel = PolyOverlay::GetHWOLevel(GetSoftwareConfiguration());
}

void EngineOptions::SetAllTolerances(double tolerance) {
  SetDoTolerant(true);
  SetOverlayingTolerance(tolerance);
  SetReclassificationTolerance(tolerance);
  SetReclassificationToleranceDiffCell(tolerance);
}

QORPolyBodyHealingWithOverlayOptions* GetHealingOptions(const QORPolyBodyOverlay& overlay) {
  const auto* const options = dynamic_cast<const EngineOptions*>(&overlay.GetOptions());
  return options ? &options->GetHealingOptions() : nullptr;
}

bool IsHealingChangeActive(const QORPolyBodyOverlay& overlay, PolyOverlay::HWOLevel change) {
  const auto* const options = dynamic_cast<const EngineOptions*>(&overlay.GetOptions());
  return options && options->IsHealingChangeActive(change);
}

// Without a tolerance object this falls back to a fixed value, whereas GetResolution falls back to
// the default tolerance.
double GetLengthTolerance(const QORPolyBodyOverlayOptions& options) {
  constexpr double WithoutToleranceObject = 1e-12;
  return options.GetGMTolerance() ? options.GetGMTolerance()->GetLengthEpsilon() : WithoutToleranceObject;
}

double GetResolution(const QORPolyBodyOverlayOptions& options) {
  return (options.GetGMTolerance() ? *options.GetGMTolerance() : QORGetDefaultTolerance()).GetResolution();
}

// Small bodies get a finer limit: with a resolution of 0.001 and a diagonal of 0.05 the result is
// 0.0005.
double GetLeastDetail(const QORPolyBodyOverlay& overlay) {
  constexpr double ShareOfSize = 0.01;
  return std::min(GetResolution(overlay.GetOptions()), ShareOfSize * overlay.GetBox().GetDiagonal().Norm());
}

}  // namespace Poly::HWO
