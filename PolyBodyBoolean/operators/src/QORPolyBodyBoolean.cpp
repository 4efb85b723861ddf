#include "QORPolyBodyBoolean.h"

#include "QORGetEnv.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyBooleanObserver.h"
#include "QORPolyBodyGriddedBoolean.h"
#include "QORPolyBodyOverlay.h"
#include "QORechHandle.h"

namespace {

/// The events of which a recorder of runs is told.
constexpr unsigned BeforeAttempt = 0x1000000, AfterAttempt = 0x2000000;

bool IsLegacySwitchOn() {
  static const bool isOn = QORGetEnvInteger("SwitchOffQORPolyBodyOverlay") != 0;
  return isOn;
}

/// A stop by the progress callback is final.
bool CallsForRetry(HRESULT code) { return FAILED(code) && code != E_ABORT; }

}  // namespace

QORPolyBodyBoolean::QORPolyBodyBoolean(double tolerance) : QORPolyBodyBoolean() {
  _tolerance = tolerance;
  QORPolyBodyBooleanOptions options;
  options.SetOverlayingTolerance(tolerance);
  _implementation->SetOptions(options);
}

QORPolyBodyBoolean::QORPolyBodyBoolean(const QORPolyBodyBooleanOptions* options)
    : _implementation(std::make_unique<QORPolyBodyBooleanImpl>(options)) {
  _implementation->ExpectLastAttempt();
}

QORPolyBodyBoolean::~QORPolyBodyBoolean() {
  _implementation.reset();
  CloseCapture();
}

void QORPolyBodyBoolean::SetOptions(const QORPolyBodyBooleanOptions& options) {
  QORPolyBodyBooleanOptions completed = options;
  if (_tolerance > 0 && options.GetOverlayingTolerance() == 0) completed.SetOverlayingTolerance(_tolerance);
  _implementation->SetOptions(completed);
}

void QORPolyBodyBoolean::SetProgressCallback(QORProgressCallback* progress) {
  _implementation->SetProgressCallback(progress);
}

void QORPolyBodyBoolean::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                    int tag) {
  _implementation->AddOperand(body, transformation, tag);
}

void QORPolyBodyBoolean::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                    int* tag) {
  const int position = static_cast<int>(_implementation->GetOperands().size());
  AddOperand(body, transformation, position);
  if (tag) *tag = position;
}

HRESULT QORPolyBodyBoolean::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                const QORPolyBody& second, const QORMathTransformation* secondTransformation,
                                QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
                                QORPolyBodyNaryObserver* observer) {
  AddOperand(first, firstTransformation);
  AddOperand(second, secondTransformation);
  return Run(operation, result, observer);
}

HRESULT QORPolyBodyBoolean::Run(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
                                QORPolyBodyNaryObserver* observer) {
  result = nullptr;
  const QORPolyBodyBooleanOptions& options = _implementation->GetOptions();
  if (options.DoMeshBoolean()) return _implementation->RunOnMeshes(operation, result);
  if (!options.DoIgnoreLegacySwitch() && IsLegacySwitchOn())
    return RunLegacyRoute(operation, result, observer);

  HRESULT code = Run();
  if (SUCCEEDED(code)) code = GetResult(result, observer, operation);
  _implementation->DestroyBuilder();
  return code;
}

HRESULT QORPolyBodyBoolean::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                int firstTag, const QORPolyBody& second,
                                const QORMathTransformation* secondTransformation, int secondTag) {
  AddOperand(first, firstTransformation, firstTag);
  AddOperand(second, secondTransformation, secondTag);
  return Run();
}

HRESULT QORPolyBodyBoolean::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                const QORPolyBody& second,
                                const QORMathTransformation* secondTransformation) {
  return Run(first, firstTransformation, 0, second, secondTransformation, 1);
}

/// Makes the attempts that are left after one has ended with `code`. An attempt builds an overlay and then
/// calls `finish`.
template <class Finish>
HRESULT QORPolyBodyBoolean::Retry(HRESULT code, const Finish& finish) {
  QORPolyBodyBooleanImpl& implementation = *_implementation;
  while (CallsForRetry(code) && implementation.HasTolerantAttemptLeft()) {
    RestartCapture();
    code = implementation.RunNextTolerantAttempt(_captureObserver);
    if (SUCCEEDED(code)) code = finish();
  }
  if (!implementation.AllowsLastAttempt()) return code;

  if (CallsForRetry(code) && !implementation.GetOptions().DoGriddedArithmetic()) {
    RestartCapture();
    implementation.SwitchToGrid();
    code = implementation.Run(_captureObserver);
    if (SUCCEEDED(code)) code = finish();
  }
  if (CallsForRetry(code)) {
    // Faces that lie on each other but for rounding cross along many lines that mean nothing. On exact points
    // they would leave fins behind, which multiply in each later boolean.
    code = implementation.RunWithinRounding();
    if (SUCCEEDED(code)) code = finish();
  }
  if (CallsForRetry(code)) {
    code = implementation.RunExactConformity();
    if (SUCCEEDED(code)) code = finish();
  }
  return code;
}

HRESULT QORPolyBodyBoolean::Run() {
  RestartCapture();
  _implementation->ForgetAttempts();
  const HRESULT code = _implementation->Run(_captureObserver);
  if (!CallsForRetry(code) || _implementation->GetOperands().size() != 2) return code;

  // Filtering changes nothing in the overlay, so the attempt without it is known to fail in the same way.
  if (_implementation->GetOptions().DoFiltering() && !_implementation->HasTolerantAttemptLeft()) {
    RestartCapture();
    _implementation->SwitchOffFiltering();
  }
  return Retry(code, [] { return S_OK; });
}

HRESULT QORPolyBodyBoolean::GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                      QORPolyBoolean::BooleanOperation operation) {
  const auto build = [&] { return _implementation->GetResult(result, observer, operation); };
  HRESULT code = build();
  if (!CallsForRetry(code)) return code;

  // No other attempt can do better than the last one, and none can mend a wrong request.
  const QORPolyBodyOverlay* overlay = _implementation->GetOverlay();
  const bool wasLastAttempt = overlay && overlay->IsExactArithmetic();
  const bool isKnown = QORPolyBodyBooleanImpl::IsProvided(operation);
  if (wasLastAttempt || !isKnown || _implementation->GetOperands().size() != 2) return code;
  if (_implementation->GetOptions().DoTolerant()) return overlay ? Retry(code, build) : code;

  if (_implementation->GetOptions().DoFiltering()) {
    RestartCapture();
    _implementation->SwitchOffFiltering();
    // With an overlay this attempt would repeat the one that has just failed.
    if (!overlay) {
      code = _implementation->Run(_captureObserver);
      if (SUCCEEDED(code)) code = build();
    }
  }
  return Retry(code, build);
}

zul::SharedPtr<QORPolyBody> QORPolyBodyBoolean::GetResult(QORPolyBodyNaryObserver* observer,
                                                          QORPolyBoolean::BooleanOperation operation) {
  QORPolyBody* result = nullptr;
  GetResult(result, observer, operation);
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

HRESULT QORPolyBodyBoolean::RunLegacyRoute(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result,
                                           QORPolyBodyNaryObserver* observer) {
  if (_implementation->GetOperands().size() < 2) return E_FAIL;
  // This route knows its operands as 0 and 1, whatever their tags.
  QORPolyBodyOperandInfo operands[] = {_implementation->GetOperands()[0], _implementation->GetOperands()[1]};
  for (const int i : {0, 1}) operands[i].tag = i;
  const QORPolyBodyGriddedBoolean boolean(*operands[0].body, operands[0].transformation, *operands[1].body,
                                          operands[1].transformation);
  if (observer) observer->Begins(operands);
  const HRESULT code = boolean.Run(operation, result, observer);
  if (observer && result) observer->Result(result, operands[0].transformation);
  if (observer) observer->Ends(code);
  return code;
}

void QORPolyBodyBoolean::RestartCapture() {
  _implementation->ForgetCaptureObserver();
  CloseCapture();
  static const QORString name("QORPolyBodyBoolean");
  if (QORechHandle::IsMonitoringEnabled(name, BeforeAttempt) == S_OK)
    QORechHandle::ManageBehavior(name, BeforeAttempt, this, nullptr);
}

void QORPolyBodyBoolean::CloseCapture() {
  if (!_captureObserver) return;
  QORechHandle::ManageBehavior(_captureObserver->GetHandle(), AfterAttempt, this,
                               _captureObserver->GetContext());
  delete _captureObserver;
  _captureObserver = nullptr;
}
