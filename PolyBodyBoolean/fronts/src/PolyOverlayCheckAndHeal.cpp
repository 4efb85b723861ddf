/*
 * Wraps one construction of a result body in an optional check and repair. The caller's `build`
 * runs first, then a geometric check, and a body that does not pass goes through the healing,
 * whose result takes its place. Where there is an observer, a concatenator stands between it and
 * both steps, and relies on an order: Begins before the build, Result once the body is final, Ends
 * last. The code returned is that of the build alone, whatever the healing does.
 */
#include "PolyOverlayCheckAndHeal.h"

#include <optional>

#include "PolyOverlayResultServices.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyUnaryObserver.h"

namespace PolyOverlay {

namespace {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

// Each early return leaves `body` as it was built, so a healing that fails costs nothing but time.
void CheckAndHeal(const QORPolyBodyOverlay& overlay, QORPolyBodyNaryObserverConcatenator* concatenator,
                  BodyPtr& body) {
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  QORPolyBodyHealingWithOverlaySurfacicOptions healingOptions(options);
  healingOptions.SetKeepExternal(2, true);
  healingOptions.SetTouchingVolumesMode(QORPolyBodyHealingWithOverlayOptions::KeepAllTouchingVolumes);
  QORPolyBodyHealingWithOverlay healing(&healingOptions);
  const int tag = concatenator ? concatenator->GetTagOfLocalResult() : GetNextOperandTag(overlay);
  if (FAILED(healing.StartRun(*body, nullptr, tag))) return;

  QORPolyBodyGeoChecker checker;
  checker.RegisterObserver(healing.GetGeoObserver());
  // The observer has to be registered before this check, as the healing goes on from what it
  // hears. Any code but S_OK leads to healing, a failed check included.
  if (checker.FullCheck(*body, -1.0, *options.GetGMTolerance()) == S_OK) return;
  using Healing = QORPolyBodyHealingWithOverlay;
  if (FAILED(healing.ContinueAndEndRun(Healing::SelfIntersections | Healing::MeshIntersections))) return;
  if (const BodyPtr healed = healing.GetResult(concatenator ? concatenator->LocalUnaryObserver() : nullptr))
    body = healed;
}

}  // namespace

HRESULT BuildCheckAndHeal(const QORPolyBodyOverlay& overlay, std::span<const QORPolyBodyOperandInfo> operands,
                          QORPolyBodyNaryObserver* observer,
                          Poly::FunctionRef<HRESULT(QORPolyBodyNaryObserver*, QORPolyBody*&)> build,
                          QORPolyBody*& result) {
  if (!overlay.GetOptions().DoCheckAndHealPostProcess()) return build(observer, result);
  std::optional<QORPolyBodyNaryObserverConcatenator> concatenator;
  if (observer) concatenator.emplace(observer).Begins(operands);
  QORPolyBody* built = nullptr;
  const HRESULT code = build(concatenator ? concatenator->LocalObserver() : nullptr, built);
  BodyPtr body = BodyPtr::Attach(built);
  // `CheckAndHeal` dereferences the tolerance, so without one the body goes out unchecked.
  if (body && overlay.GetOptions().GetGMTolerance())
    CheckAndHeal(overlay, concatenator ? &*concatenator : nullptr, body);
  if (concatenator && body) concatenator->Result(body.get(), operands.front().transformation);
  if (concatenator) concatenator->Ends(code);
  result = body.Detach();
  return code;
}

}  // namespace PolyOverlay
