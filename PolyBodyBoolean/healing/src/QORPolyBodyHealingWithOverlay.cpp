/*
 * Forwards healing to an engine that does the work, and turns the simpler forms of a call into the
 * general one. Both constructors end in `SetOptions`, which creates the engine, so the other
 * methods use it without a test. A run is either one call of `Run`, or `StartRun` followed by
 * `ContinueAndEndRun`, with the geometric observer available from the engine. The result is built
 * only when `GetResult` asks for it.
 */
#include "QORPolyBodyHealingWithOverlay.h"

#include "PolyHWOImpl.h"

namespace {

/// The overlay edits a copy of its own; it only counts the body and names it to observers.
QORPolyBodyOperandInfo AsOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                 int tag) {
  return {const_cast<QORPolyBody*>(&body), transformation, tag};
}

}  // namespace

QORPolyBodyHealingWithOverlay::QORPolyBodyHealingWithOverlay(
    const QORPolyBodyHealingWithOverlayOptions* options) {
  SetOptions(options ? *options : QORPolyBodyHealingWithOverlayOptions());
}

// Without options this falls back to the plain healing defaults, not to the volumic ones that
// given overlay options are put into.
QORPolyBodyHealingWithOverlay::QORPolyBodyHealingWithOverlay(const QORPolyBodyOverlayOptions* options) {
  if (options)
    SetOptions(*options);
  else
    SetOptions(QORPolyBodyHealingWithOverlayOptions());
}

// Defaulted here because deleting the engine needs its complete type.
QORPolyBodyHealingWithOverlay::~QORPolyBodyHealingWithOverlay() = default;

void QORPolyBodyHealingWithOverlay::SetOptions(const QORPolyBodyHealingWithOverlayOptions& options) {
  // The first options win: once there is an engine, a later call changes nothing.
  if (!_engine) _engine = std::make_unique<Poly::HWO::Impl>(options);
}

void QORPolyBodyHealingWithOverlay::SetOptions(const QORPolyBodyOverlayOptions& options) {
  // The qualified `Copy` takes over only the overlay part, so what healing adds keeps the values
  // of a new volumic object.
  QORPolyBodyHealingWithOverlayVolumicOptions volumic;
  volumic.QORPolyBodyOverlayOptions::Copy(options);
  SetOptions(volumic);
}

void QORPolyBodyHealingWithOverlay::SetPolyBodyStatus(int status) { _engine->SetPolyBodyStatus(status); }

void QORPolyBodyHealingWithOverlay::SetProgressCallback(QORProgressCallback* progress) {
  _engine->SetProgressCallback(progress);
}

HRESULT QORPolyBodyHealingWithOverlay::Run(std::span<const QORPolyBodyOperandInfo> operands) {
  return _engine->Run(operands);
}

HRESULT QORPolyBodyHealingWithOverlay::Run(const QORPolyBody& body,
                                           const QORMathTransformation* transformation, int tag) {
  const QORPolyBodyOperandInfo operand = AsOperand(body, transformation, tag);
  return Run({&operand, 1});
}

HRESULT QORPolyBodyHealingWithOverlay::StartRun(std::span<const QORPolyBodyOperandInfo> operands) {
  return _engine->StartRun(operands);
}

HRESULT QORPolyBodyHealingWithOverlay::StartRun(const QORPolyBody& body,
                                                const QORMathTransformation* transformation, int tag) {
  const QORPolyBodyOperandInfo operand = AsOperand(body, transformation, tag);
  return StartRun({&operand, 1});
}

QORPolyBodyGeoCheckerObserver* QORPolyBodyHealingWithOverlay::GetGeoObserver() {
  return _engine->GetGeoObserver();
}

HRESULT QORPolyBodyHealingWithOverlay::ContinueAndEndRun(int stage) {
  return _engine->ContinueAndEndRun(stage);
}

HRESULT QORPolyBodyHealingWithOverlay::GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer) {
  return _engine->Build(result, observer);
}

zul::SharedPtr<QORPolyBody> QORPolyBodyHealingWithOverlay::GetResult(QORPolyBodyNaryObserver* observer) {
  // The code of a failure is dropped here. A caller that needs it uses the other overload.
  QORPolyBody* result = nullptr;
  GetResult(result, observer);
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

std::shared_ptr<QORPolyBodyOverlay> QORPolyBodyHealingWithOverlay::GetOverlay() {
  return _engine->GetOverlay();
}
