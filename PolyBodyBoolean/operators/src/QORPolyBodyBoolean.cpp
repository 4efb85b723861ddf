/*
 * Runs a boolean operation on bodies as a series of attempts. Operands are added first, then Run
 * cuts them, and GetResult builds a result from the cut, going on to further attempts if that
 * fails. MakeAttempts is the loop behind both: it has the next attempt planned from the options
 * and the reports so far, until one succeeds or none is left. The options or an environment switch
 * can send the Run that takes an operation along a route without these attempts. The capture
 * observer is renewed for every attempt.
 */
#include "QORPolyBodyBoolean.h"

#include <optional>

#include "PolyThreadLimit.h"
#include "QORGetEnv.h"
#include "QORPolyBodyBooleanImpl.h"
#include "QORPolyBodyBooleanObserver.h"
#include "QORPolyBodyGriddedBoolean.h"
#include "QORPolyBodyOverlay.h"
#include "QORProgressCallback.h"
#include "QORechHandle.h"

namespace {

/// The events of which a recorder of runs is told.
constexpr unsigned BeforeAttempt = 0x1000000, AfterAttempt = 0x2000000;

bool IsLegacySwitchOn() {
  // The environment is read at the first call only; a later change has no effect in this process.
  static const bool isOn = QORGetEnvInteger("SwitchOffQORPolyBodyOverlay") != 0;
  return isOn;
}

}  // namespace

QORPolyBodyBoolean::QORPolyBodyBoolean(double tolerance) : QORPolyBodyBoolean() {
  // Kept besides the options, because SetOptions falls back on it when later options bring no
  // overlaying tolerance.
  _tolerance = tolerance;
  QORPolyBodyBooleanOptions options;
  options.SetOverlayingTolerance(tolerance);
  options.SetDoTolerant(tolerance > 0);
  _implementation->SetOptions(options);
}

QORPolyBodyBoolean::QORPolyBodyBoolean(const QORPolyBodyBooleanOptions* options)
    : _implementation(std::make_unique<QORPolyBodyBooleanImpl>(options)) {}

QORPolyBodyBoolean::~QORPolyBodyBoolean() {
  // The implementation was given the capture observer, so it goes before CloseCapture deletes that
  // observer.
  _implementation.reset();
  CloseCapture();
}

void QORPolyBodyBoolean::SetOptions(const QORPolyBodyBooleanOptions& options) {
  QORPolyBodyBooleanOptions completed = options;
  // After construction with 0.1, options with tolerance 0 get 0.1, while options with 0.05 keep
  // their own value.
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
  _implementation->AddOperand(body, transformation, tag);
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
  // The mesh route comes before the legacy switch, so that switch has no say when the options ask
  // for meshes.
  if (options.DoMeshBoolean()) return _implementation->RunOnMeshes(operation, result);
  if (!options.DoIgnoreLegacySwitch() && IsLegacySwitchOn())
    return RunWithoutOverlay(operation, result, observer);

  HRESULT code = Run();
  // Building may fail although the cut succeeded. GetResult then makes further attempts by itself,
  // so the code here is that of the last one.
  if (SUCCEEDED(code)) code = GetResult(result, observer, operation);
  // The result stands by itself now. A later GetResult on this object has no overlay to use and
  // begins with new attempts.
  _implementation->ForgetAttempts();
  // Part of the way was kept for attempts that were not needed.
  if (QORProgressCallback* progress = _implementation->GetProgressCallback(); progress && SUCCEEDED(code))
    progress->SetProgress(1, 1);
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
  // The operands get different tags, which an attempt without an overlay insists on.
  return Run(first, firstTransformation, 0, second, secondTransformation, 1);
}

// Returns the given code if no attempt is planned, otherwise that of the last attempt. With
// `finish`, an attempt counts as a success only if this step succeeds too; a failed one leaves its
// report for the next plan.
HRESULT QORPolyBodyBoolean::MakeAttempts(HRESULT code, const std::function<HRESULT()>& finish) {
  while (auto attempt =
             PolyOverlay::PlanAttempt(_implementation->GetOptions(), _implementation->GetReports())) {
    // The previous attempt's capture has to be closed before the next observer is handed to Make.
    RestartCapture();
    code = _implementation->Make(*std::move(attempt), _captureObserver);
    if (SUCCEEDED(code) && finish) code = finish();
    if (SUCCEEDED(code)) break;
  }
  return code;
}

HRESULT QORPolyBodyBoolean::Run() {
  // Planning goes by the reports, so old ones would make this run continue the series of an
  // earlier one.
  _implementation->ForgetAttempts();
  return MakeAttempts(E_FAIL, nullptr);
}

HRESULT QORPolyBodyBoolean::GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                      QORPolyBoolean::BooleanOperation operation) {
  // Has to come before the first build, since it may set the present overlay aside so that the cut
  // in one run gets another chance.
  _implementation->PrepareForNextResult();
  const auto build = [&] { return _implementation->GetResult(result, observer, operation); };
  // The overlay at hand is tried first, which lets several operations share one cut. New attempts
  // repeat the same build after their cut, so `result` and `observer` must outlive them, as they
  // do here.
  const HRESULT code = build();
  // No attempt can mend a wrong request.
  return SUCCEEDED(code) || !QORPolyBodyBooleanImpl::IsProvided(operation) ? code : MakeAttempts(code, build);
}

zul::SharedPtr<QORPolyBody> QORPolyBodyBoolean::GetResult(QORPolyBodyNaryObserver* observer,
                                                          QORPolyBoolean::BooleanOperation operation) {
  QORPolyBody* result = nullptr;
  // The code is dropped, so a null pointer can stand for a failure as well as for an empty result.
  GetResult(result, observer, operation);
  return zul::SharedPtr<QORPolyBody>::Attach(result);
}

HRESULT QORPolyBodyBoolean::RunWithoutOverlay(QORPolyBoolean::BooleanOperation operation,
                                              QORPolyBody*& result, QORPolyBodyNaryObserver* observer) {
  // This route takes the first two operands and leaves any others out of account.
  if (_implementation->GetOperands().size() < 2) return E_FAIL;
  const QORPolyBodyOperandInfo &a = _implementation->GetOperands()[0], &b = _implementation->GetOperands()[1];
  QORPolyBodyGriddedBoolean boolean(*a.body, a.transformation, *b.body, b.transformation);
  boolean.SetProgressCallback(_implementation->GetProgressCallback());
  // Declared out here so that the limit to one thread holds until the operation has returned.
  std::optional<Poly::ThreadLimit> limit;
  if (_implementation->GetOptions().DoDisableMultithreading()) limit.emplace(1);
  return boolean.Run(operation, result, observer);
}

void QORPolyBodyBoolean::RestartCapture() {
  // The implementation must let go of its pointer before CloseCapture deletes the observer.
  _implementation->ForgetCaptureObserver();
  CloseCapture();
  static const QORString name("QORPolyBodyBoolean");
  if (QORechHandle::IsMonitoringEnabled(name, BeforeAttempt) == S_OK)
    QORechHandle::ManageBehavior(name, BeforeAttempt, this, nullptr);
}

void QORPolyBodyBoolean::CloseCapture() {
  // Makes repeated calls harmless, for instance from the destructor when no capture was opened.
  if (!_captureObserver) return;
  // The handle and the context are read from the observer, so this event comes before the
  // deletion.
  QORechHandle::ManageBehavior(_captureObserver->GetHandle(), AfterAttempt, this,
                               _captureObserver->GetContext());
  delete _captureObserver;
  _captureObserver = nullptr;
}
