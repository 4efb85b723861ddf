#include "QORPolyInterferenceOper.h"

#include <algorithm>
#include <cstdlib>

#include "BodyNodes.h"
#include "PolyForEachRange.h"
#include "PolyThreadLimit.h"
#include "QORGetEnv.h"
#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORPolyInitializeStaticVariablesTS.h"
#include "QORPolyInterferenceRecorder.h"
#include "QORPolyInterferenceSelfClearanceObserver.h"
#include "QORZULOutput.h"

using namespace Poly::Interferences;

namespace {

/// Negative when no hint is forced. Each use of a forced one is announced.
int GetForcedMemoryHint() {
  static const char* const text = QORGetEnv("QORPOLYINTERFERENCEOPER_FORCE_MEMORY_HINT");
  const int hint = text ? std::min<int>(std::atoi(text), QORPolyInterferenceOper::AUTO) : -1;
  if (hint < 0) return hint;
  constexpr const char* Names[] = {"MINIMUM", "LOW", "MEDIUM", "HIGH", "AUTO"};
  QORZULOutput::GetOut() << "QORPolyInterferenceOper memory hint forced to " << Names[hint] << "."
                         << std::endl;
  return hint;
}

void CheckAgainstItself(const QORBVHNodeConst& node, const QORMathTransformation& position, int id,
                        const QORPolyInterferenceOper& oper, zul::SharedPtr<QORPolyInterferenceList>& list) {
  if (!IsPolyBodyNode(node)) {
    for (const QORBVHNodeConst& child : node.GetChildren())
      CheckAgainstItself(child, position, id, oper, list);
    return;
  }
  QORPolyBody* const body = QORPolyBVHAttribute::Get(node)->GetPolyBody();
  const auto observer = zul::MakeShared<QORPolyInterferenceSelfClearanceObserver>(body);
  QORPolyBodySelfIntersector intersector(*body, oper.GetTolerance());
  intersector.RegisterObserver(observer.get());
  intersector.ComputeCurves();
  unsigned char intersects = 0;
  intersector.Check(intersects);
  const QORMathTransformation placement = position * GetOwnPosition(node);
  observer->CreateInterferences(list, oper.GetGranularityLevel(),
                                placement == QORMathTransformation() ? nullptr : &placement, id);
}

}  // namespace

QORPolyInterferenceOper::QORPolyInterferenceOper(const QORTolerance& tolerance)
    : _configuration(zul::MakeShared<QORSoftwareConfiguration>()),
      _tolerance(tolerance),
      _descent(tolerance) {
  QORPolyInitializeStaticVariablesTS().InitializeStaticVariables();
  if (const int forced = GetForcedMemoryHint(); forced >= 0)
    QORPolyInterferenceOper::SetMemoryConsumptionHint(static_cast<MemoryConsumption>(forced));
}

QORPolyInterferenceOper::QORPolyInterferenceOper(const QORPolyInterferenceOper& other)
    : QORPolyInterferenceObservable(),
      _progress(other._progress),
      _configuration(other._configuration),
      _releasesRecorder(false),
      _computesVolumes(other._computesVolumes),
      _tolerance(other._tolerance),
      _settings(other._settings),
      _descent(other._tolerance) {
  other._releasesRecorder = false;
}

QORPolyInterferenceOper::~QORPolyInterferenceOper() = default;

HRESULT QORPolyInterferenceOper::SetFirstOperand(QORBVHTreeSet* set) {
  if (_observer) _observer->OnSetFirstOperand(GetOperatorName(), set);
  return Set(_first, set);
}

HRESULT QORPolyInterferenceOper::SetSecondOperand(QORBVHTreeSet* set) {
  if (_observer) _observer->OnSetSecondOperand(GetOperatorName(), set);
  return Set(_second, set);
}

zul::SharedPtr<QORPolyInterferenceList> QORPolyInterferenceOper::GetResult() {
  const zul::SharedPtr<QORPolyInterferenceList> result = GetResultList();
  if (_observer) _observer->OnGetResult(result.get());
  return result;
}

zul::SharedPtr<QORPolyInterfWarningList> QORPolyInterferenceOper::GetWarnings() {
  if (_observer) _observer->OnGetWarnings(_warnings.get());
  return _warnings;
}

void QORPolyInterferenceOper::SetWarnings(QORPolyInterfWarningList* warnings) {
  _warnings = warnings;
  if (warnings) warnings->SetIsSingleListComputation(!_second);
}

HRESULT QORPolyInterferenceOper::SetMemoryConsumptionHint(MemoryConsumption hint) {
  const int forced = GetForcedMemoryHint();
  _settings.memoryHint = forced >= 0 ? static_cast<MemoryConsumption>(forced) : hint;
  _settings.guessedMemoryHint = _settings.memoryHint;
  return S_OK;
}

HRESULT QORPolyInterferenceOper::GuessBestMemoryConsumptionHint(MemoryConsumption& hint) {
  hint = MINIMUM;
  return E_NOTIMPL;
}

int QORPolyInterferenceOper::GetRealNumberOfThreads() const {
  const int most = GetMaximalNumberOfThreads();
  return most > 0 ? most : std::max(Poly::GetNbThreadsForCPUIntensiveUsage(), 1);
}

void QORPolyInterferenceOper::AddInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) {
  if (_observer) _observer->OnAddInputCoupleFilter(filter);
  if (filter) _filters.Append(filter);
}

void QORPolyInterferenceOper::RemoveInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) {
  if (_observer) _observer->OnRemoveInputCoupleFilter(filter);
  if (const int position = _filters.Locate(filter)) _filters.RemovePosition(position);
}

void QORPolyInterferenceOper::AddRepCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) {
  if (_observer) _observer->OnAddRepCoupleFilter(filter);
  AddInputCoupleFilter(filter);
}

void QORPolyInterferenceOper::RemoveRepCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) {
  if (_observer) _observer->OnRemoveRepCoupleFilter(filter);
  RemoveInputCoupleFilter(filter);
}

void QORPolyInterferenceOper::SetObserver(QORPolyInterferenceOperObserver* observer) {
  if (_observer == observer) return;
  _observer.Reset();
  const zul::SharedPtr<QORPolyInterferenceOperObserver> held(observer);
  if (observer) observer->OnSetObserver(this);
  _observer = held;
}

HRESULT QORPolyInterferenceOper::Descent(QORPolyInterferenceRecorder& recorder, double tolerance) {
  const Poly::ThreadLimit limit(_settings.maxThreads);
  _result.Reset();
  _warnings.Reset();

  MemoryConsumption hint = GetMemoryConsumptionHint();
  if (hint == AUTO) {
    GuessBestMemoryConsumptionHint(hint);
    _settings.guessedMemoryHint = hint;
  }
  recorder.SetMemoryHint(hint);
  recorder.SetNbThreads(GetRealNumberOfThreads());
  recorder.SetInterferenceCallbacks(this);
  recorder.SetCacheVisitor(_cacheVisitor);

  // The processors are entered anew, so that none is left over from a run that ended with an exception.
  _descent = QORPolyBodyTreeSetDescent(_tolerance);
  for (void* const entry : _filters) {
    auto* const filter = static_cast<QORIPolyInterfInputCoupleFilter*>(entry);
    filter->SetMode(_first && _second ? QORIPolyInterfInputCoupleFilter::TwoSets
                                      : QORIPolyInterfInputCoupleFilter::OneSet);
    _descent.AddInputNodeProcessor(filter);
  }
  _descent.AddInputNodeProcessor(&recorder);
  _descent.SetTolerance(tolerance);
  _descent.SetInput(_first, _second);
  const HRESULT searched = _descent.Run();
  const HRESULT code = FirstFailure(searched, recorder.GetCode());

  SetInterferenceList(recorder.GetOutput().get());
  SetWarnings(recorder.GetWarnings().get());
  _nbTests = recorder.GetNbTests();
  if (_first && IsComputingSelfIntersections()) AddSelfIntersections();
  return code;
}

void QORPolyInterferenceOper::AddSelfIntersections() {
  for (const int id : _first->GetObjectIds()) {
    const QORBVHNodeConst* const object = _first->GetObjectNode(id);
    if (object && _first->IsActivated(*object))
      CheckAgainstItself(*_first->GetTree(*object)->GetRoot(), _first->GetPosition(*object), id, *this,
                         _result);
  }
}
