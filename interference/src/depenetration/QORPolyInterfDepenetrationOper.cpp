/*
 * Intersects two placed bodies and turns the connected regions of what they share into records of
 * how their vertices could move apart. SetOperands has to come before Run, which drops the old
 * result, runs the boolean and hands each region to RegionDepenetration; GetResult then gives the
 * list, or null. Observers are told of the construction, of accepted operands, of runs and of
 * requests for the result.
 */
#include "QORPolyInterfDepenetrationOper.h"

#include "QORPolyBodyBoolean.h"
#include "QORechHandle.h"
#include "RegionDepenetration.h"

using namespace Poly::Interferences;
using Observer = QORPolyInterfDepenetrationOperObserver;

namespace {

// What a recorder of runs is told.
constexpr const char* ClassName = "QORPolyInterfDepenetrationOper";
constexpr unsigned Creation = 0x1000000, Deletion = 0x2000000;
constexpr int StateAlive = 0, StateDeleted = 2;

constexpr double Percent = 100, PercentOfBoolean = 50;

}  // namespace

QORPolyInterfDepenetrationOper::QORPolyInterfDepenetrationOper(const QORTolerance& tolerance)
    : _tolerance(tolerance) {
  if (QORechHandle::IsMonitoringEnabled(ClassName, Creation) == S_OK)
    QORechHandle::ManageBehavior(ClassName, Creation, this, nullptr);
  _observers.Tell([&](Observer& observer) { observer.OnConstruction(tolerance); });
}

QORPolyInterfDepenetrationOper::~QORPolyInterfDepenetrationOper() {
  if (!_extension) return;
  if (QORechHandle::IsMonitoringEnabled(ClassName, Deletion) == S_OK)
    QORechHandle::ManageBehavior(ClassName, Deletion, this, _extension.get());
  _extension->OverloadInvokeChangeComponentState(StateAlive, StateDeleted, nullptr);
}

HRESULT QORPolyInterfDepenetrationOper::SetOperands(QORPolyBody& first,
                                                    const QORMathTransformation* firstPosition, int firstTag,
                                                    QORPolyBody& second,
                                                    const QORMathTransformation* secondPosition,
                                                    int secondTag) {
  // The tags tell later from which body a cell of the intersection comes, so equal ones are
  // refused, before the operands or the result have changed.
  if (firstTag == secondTag) return E_INVALIDARG;
  // A missing position stays empty: the boolean then gets null, while the vectors are computed
  // with a default transformation.
  const auto copy = [](const QORMathTransformation* position) {
    return position ? std::optional(*position) : std::nullopt;
  };
  const Operand operands[2] = {{&first, copy(firstPosition), firstTag},
                               {&second, copy(secondPosition), secondTag}};
  _result.Reset();
  _operands[0] = operands[0];
  _operands[1] = operands[1];
  _observers.Tell([&](Observer& observer) {
    observer.OnSetOperands(first, firstPosition, firstTag, second, secondPosition, secondTag);
  });
  return S_OK;
}

HRESULT QORPolyInterfDepenetrationOper::Run() {
  _result.Reset();
  if (_progress) _progress->SetProgress(0, Percent);
  // Without operands the run fails, yet the progress reaches its end and the observers hear the
  // code.
  const HRESULT code = _operands[0].body ? FindRegions() : E_FAIL;
  if (_progress) _progress->SetProgress(Percent, Percent);
  _observers.Tell([&](Observer& observer) { observer.OnRun(code, *this); });
  return code;
}

HRESULT QORPolyInterfDepenetrationOper::FindRegions() {
  // Distances are measured in the frame of the first body. If that body is shifted by 10 along x
  // and the second by 4, points of the second are shifted by 4 - 10 = -6 to get there. This takes
  // the inverse of the first position, so a position without one is refused.
  const QORMathTransformation toWorld = _operands[0].position.value_or(QORMathTransformation());
  QORMathTransformation fromWorld;
  if (FAILED(toWorld.ComputeInverse(fromWorld))) return E_INVALIDARG;

  QORPolyBodyBooleanOptions options;
  options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  options.SetGMTolerance(&_tolerance);
  options.SetKeepDividing(2, true);
  QORPolyBodyNaryObserverConcatenator origins;
  QORPolyBodyBoolean boolean(&options);
  for (const Operand& operand : _operands)
    boolean.AddOperand(*operand.body, operand.position ? &*operand.position : nullptr, operand.tag);
  boolean.SetProgressCallback(
      zul::MakeShared<QORProgressCallback>(_progress.get(), 0, PercentOfBoolean).get());
  QORPolyBody* made = nullptr;
  HRESULT code = boolean.Run();
  if (SUCCEEDED(code))
    code = boolean.GetResult(made, origins.LocalObserver(), QORPolyBoolean::eBooleanIntersection);
  // Ownership is taken before the code is looked at, so a body that comes with a failure is
  // released as well.
  const auto common = zul::SharedPtr<QORPolyBody>::Attach(made);
  // Bodies that share nothing are no failure: the code of success goes back and _result stays
  // null.
  if (FAILED(code) || !common) return code;

  const RegionDepenetration::Operands operands{
      origins,
      {_operands[0].tag, _operands[1].tag},
      toWorld,
      fromWorld * _operands[1].position.value_or(QORMathTransformation()),
      _tolerance};
  const auto list = zul::MakeShared<QORPolyInterfDepenetrationList>();
  for (const std::vector<VolumeFaces>& region : FindConnectedRegions(*common))
    if (auto record = RegionDepenetration(operands, region).Run())
      list->_records.push_back(std::move(record));
  if (list->Size() > 0) _result = list;
  return code;
}

zul::SharedPtr<QORPolyInterfDepenetrationList> QORPolyInterfDepenetrationOper::GetResult() {
  // The local copy keeps the list alive while the observers are told, even if one of them starts a
  // new run.
  const zul::SharedPtr<QORPolyInterfDepenetrationList> result = _result;
  _observers.Tell([&](Observer& observer) { observer.OnGetResult(result.get()); });
  return result;
}
