/*
 * Holds what the interference operators share: operands, filters, settings, observer and results.
 * A derived operator prepares a recorder and calls Descent, which enters the filters and the
 * recorder as processors, walks the operands and then takes the list, the warnings and the number
 * of tests from the recorder. If self intersections are wanted, they are added to the same list
 * afterwards, for the first operand. A memory hint forced through the environment replaces the one
 * a caller sets.
 */
#include "QORPolyInterferenceOper.h"

#include <algorithm>
#include <cstdlib>
#include <map>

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
  // The variable is read once per process, so later changes to it have no effect.
  static const char* const text = QORGetEnv("QORPOLYINTERFERENCEOPER_FORCE_MEMORY_HINT");
  // The upper limit keeps the index within the names: 9 becomes AUTO. Text that does not start
  // with a number counts as 0, which is MINIMUM.
  const int hint = text ? std::min<int>(std::atoi(text), QORPolyInterferenceOper::AUTO) : -1;
  if (hint < 0) return hint;
  constexpr const char* Names[] = {"MINIMUM", "LOW", "MEDIUM", "HIGH", "AUTO"};
  QORZULOutput::GetOut() << "QORPolyInterferenceOper memory hint forced to " << Names[hint] << "."
                         << std::endl;
  return hint;
}

using SelfObserver = QORPolyInterferenceSelfClearanceObserver;

/// What the bodies of a tree have in common with themselves. Each is checked once, for all objects that have
/// the tree.
class SelfChecks {
 public:
  explicit SelfChecks(const QORPolyInterferenceOper& oper) : _oper(oper) {}

  HRESULT Add(const QORBVHNodeConst& node, const QORMathTransformation& position, int id,
              QORProgressCallback* progress, zul::SharedPtr<QORPolyInterferenceList>& list) {
    HRESULT code = S_OK;
    if (!IsPolyBodyNode(node)) {
      // A failure in one child does not keep the others from being visited.
      for (const QORBVHNodeConst& child : node.GetChildren())
        code = FirstFailure(code, Add(child, position, id, progress, list));
      return code;
    }
    // The first visit of a body node makes an empty entry, which Check fills through this
    // reference. A second object with the same tree finds the observer there and only has its
    // findings placed anew, under its own id and position.
    zul::SharedPtr<SelfObserver>& observer = _known[&node];
    if (!observer) code = Check(node, progress, observer);
    const QORMathTransformation placement = position * GetOwnPosition(node);
    observer->CreateInterferences(list, _oper.GetGranularityLevel(),
                                  placement == QORMathTransformation() ? nullptr : &placement, id);
    return code;
  }

 private:
  HRESULT Check(const QORBVHNodeConst& node, QORProgressCallback* progress,
                zul::SharedPtr<SelfObserver>& observer) const {
    QORPolyBody* const body = QORPolyBVHAttribute::Get(node)->GetPolyBody();
    // Set before anything is computed, so that Add has an observer to ask even when the check
    // fails.
    observer = zul::MakeShared<SelfObserver>(body);
    QORPolyBodySelfIntersector intersector(*body, _oper.GetTolerance());
    intersector.RegisterObserver(observer.get());
    intersector.SetProgressCallback(progress);
    intersector.ComputeCurves();
    // The flag is required by the call but not used, since the findings reach the observer.
    unsigned char intersects = 0;
    return intersector.Check(intersects);
  }

  const QORPolyInterferenceOper& _oper;
  std::map<const QORBVHNodeConst*, zul::SharedPtr<SelfObserver>> _known;
};

}  // namespace

QORPolyInterferenceOper::QORPolyInterferenceOper(const QORTolerance& tolerance)
    : _configuration(zul::MakeShared<QORSoftwareConfiguration>()),
      _tolerance(tolerance),
      _descent(tolerance) {
  QORPolyInitializeStaticVariablesTS().InitializeStaticVariables();
  if (const int forced = GetForcedMemoryHint(); forced >= 0)
    QORPolyInterferenceOper::SetMemoryConsumptionHint(static_cast<MemoryConsumption>(forced));
}

// Progress callback, configuration, tolerance and settings are taken over, but not operands,
// filters, observer or results, which the copy has to get for itself. The original is changed too:
// it no longer releases its recorder after a run.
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
  // Without a second operand both ids of a pair come from one set, and the list then finds a pair
  // in either order. The operands must therefore be those of the run that made the warnings.
  if (warnings) warnings->SetIsSingleListComputation(!_second);
}

HRESULT QORPolyInterferenceOper::SetMemoryConsumptionHint(MemoryConsumption hint) {
  const int forced = GetForcedMemoryHint();
  // The guessed hint follows the set one here and differs only after Descent has replaced AUTO by
  // a guess.
  _settings.memoryHint = forced >= 0 ? static_cast<MemoryConsumption>(forced) : hint;
  _settings.guessedMemoryHint = _settings.memoryHint;
  return S_OK;
}

HRESULT QORPolyInterferenceOper::GuessBestMemoryConsumptionHint(MemoryConsumption& hint) {
  // Descent ignores the returned code, so an operator without a guess of its own still ends up
  // with a usable hint for AUTO.
  hint = MINIMUM;
  return E_NOTIMPL;
}

int QORPolyInterferenceOper::GetRealNumberOfThreads() const {
  const int most = GetMaximalNumberOfThreads();
  // A maximum of 0 or less means no limit was chosen; the number then comes from the machine and
  // is at least 1.
  return most > 0 ? most : std::max(Poly::GetNbThreadsForCPUIntensiveUsage(), 1);
}

void QORPolyInterferenceOper::AddInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) {
  if (_observer) _observer->OnAddInputCoupleFilter(filter);
  // The observer hears of a null filter too, but it is not stored. The list holds plain pointers,
  // so a filter has to stay alive until it is removed.
  if (filter) _filters.Append(filter);
}

void QORPolyInterferenceOper::RemoveInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter) {
  if (_observer) _observer->OnRemoveInputCoupleFilter(filter);
  // Positions start at 1, and 0 means not found. One entry is removed, so a filter that was added
  // twice has to be removed twice.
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
  // Without this test, setting the same observer again could destroy it in the next line, if the
  // operator held the last reference.
  if (_observer == observer) return;
  _observer.Reset();
  // Keeps the new observer alive while it is told. The operator has no observer during that call,
  // so what the new one does to the operator from there is not reported back to it.
  const zul::SharedPtr<QORPolyInterferenceOperObserver> held(observer);
  if (observer) observer->OnSetObserver(this);
  _observer = held;
}

zul::SharedPtr<QORProgressCallback> QORPolyInterferenceOper::GetStep(double from, double to) const {
  return _progress ? zul::MakeShared<QORProgressCallback>(_progress.get(), from, to) : nullptr;
}

HRESULT QORPolyInterferenceOper::Descent(QORPolyInterferenceRecorder& recorder, double tolerance) {
  // Stays in force until the function returns, and so covers the self intersections as well.
  const Poly::ThreadLimit limit(_settings.maxThreads);
  // Cleared first, so that a run that ends early does not leave the results of the one before.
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
  _descent.UseFittedBoxes();
  _descent.SetInput(_first, _second);
  constexpr double Whole = 100.0;
  const bool checksSelf = _first && IsComputingSelfIntersections();
  // When self intersections follow, the search gets the progress from 0 to 50 and they get 50 to
  // 100.
  recorder.SetProgressCallback(GetStep(0.0, checksSelf ? Whole / 2 : Whole).get());
  const HRESULT searched = _descent.Run();
  const HRESULT code = FirstFailure(searched, recorder.GetCode());

  // Results are taken over whatever the code says, so that the finds of a failed or aborted run
  // can still be read.
  SetInterferenceList(recorder.GetOutput().get());
  SetWarnings(recorder.GetWarnings().get());
  _nbTests = recorder.GetNbTests();
  // Only an abort leaves out the self intersections. After other failures they are still added,
  // and the earlier failure is returned.
  if (!checksSelf || code == E_ABORT) return code;
  return FirstFailure(code, AddSelfIntersections(Whole / 2, Whole));
}

HRESULT QORPolyInterferenceOper::AddSelfIntersections(double from, double to) {
  SelfChecks checks(*this);
  HRESULT code = S_OK;
  const auto ids = _first->GetObjectIds();
  // Four objects between 50 and 100 get 12.5 each. For an empty set the loop does not run and the
  // share is not used.
  const double share = (to - from) / static_cast<double>(ids.size());
  for (const int id : ids) {
    // The list already holds the records of the search, so with stopping at the first one a find
    // there means that no object is checked here.
    if (code == E_ABORT || (IsStoppingAtFirstInterference() && _result && _result->Size() > 0)) return code;
    const zul::SharedPtr<QORProgressCallback> step = GetStep(from, from + share);
    from += share;
    const QORBVHNodeConst* const object = _first->GetObjectNode(id);
    if (object && _first->IsActivated(*object))
      code = FirstFailure(code, checks.Add(*_first->GetTree(*object)->GetRoot(), _first->GetPosition(*object),
                                           id, step.get(), _result));
    // An object that is skipped still completes its step. A callback that answers false asks for
    // an abort, which then replaces an earlier failure.
    if (code != E_ABORT && step && !step->SetProgress(1.0, 1.0)) return E_ABORT;
  }
  return code;
}
