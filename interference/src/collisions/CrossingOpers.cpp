/*
 * Implements the operators that run a crossing builder over the inputs and hand out its results as
 * typed lists. The shared base owns the factory whose settings the setters fill; Run passes that
 * factory to the recorder before the first descent, and GetOrderedResult prepares the list
 * afterwards. The two derived operators differ only in the builder and the list type.
 */
#include "CrossingBuilderFactory.h"
#include "QORPolyACMInterfBuilder.h"
#include "QORPolyCollisionInterfBuilder.h"
#include "QORPolyInterfACMOper.h"
#include "QORPolyInterfCollisionOper.h"
#include "QORPolyInterferenceRecorder.h"

using namespace Poly::Interferences;

QORPolyInterfCrossingOper::QORPolyInterfCrossingOper(const QORTolerance& tolerance,
                                                     std::unique_ptr<CrossingBuilderFactory> factory)
    : QORPolyInterferenceOper(tolerance), _factory(std::move(factory)) {
  _recorder = std::make_unique<QORPolyInterferenceRecorder>(tolerance, _configuration.get());
}

// The factory is not copied, so a copy without one ignores the three setters below and its Run
// returns E_FAIL.
QORPolyInterfCrossingOper::QORPolyInterfCrossingOper(const QORPolyInterfCrossingOper& other)
    : QORPolyInterferenceOper(other),
      _checksWaterTightness(other._checksWaterTightness),
      _looksInsideOpen(other._looksInsideOpen),
      _isFirstRun(other._isFirstRun),
      _swaps(other._swaps),
      _sorts(other._sorts) {}

QORPolyInterfCrossingOper::~QORPolyInterfCrossingOper() = default;

void QORPolyInterfCrossingOper::SetFacesFilter(QORIPolyInterfInputFacesFilter* filter) {
  if (_factory) _factory->settings.facesFilter = filter;
}

void QORPolyInterfCrossingOper::SetOneDirectionPerCollision(bool on) {
  if (_factory) _factory->settings.oneDirection = on;
}

void QORPolyInterfCrossingOper::SetPenetrationDataOper(QORPolyPenetrationDataOper& oper) {
  // Only the address is kept, so the object must outlive the runs that use it.
  if (_factory) _factory->settings.penetrationOper = &oper;
}

// Called once, just before the first descent, so that options set after construction still count.
// Changes to these three options after that are not carried over to the factory here.
void QORPolyInterfCrossingOper::InitFirstRun() {
  _factory->settings.detectsInclusion = IsDetectingInclusion();
  _factory->settings.checksWaterTightness = IsCheckingWaterTightness();
  _factory->settings.looksInsideOpenObjects = IsCheckingInclusionInsideOpenObjects();
  _recorder->SetBuilderFactory(_factory.get());
  _isFirstRun = false;
}

HRESULT QORPolyInterfCrossingOper::Run() {
  if (!_recorder || !_factory) return E_FAIL;
  if (_isFirstRun) InitFirstRun();
  return Descent(*_recorder, GetTolerance().GetLengthEpsilon());
}

zul::SharedPtr<QORPolyInterferenceList> QORPolyInterfCrossingOper::GetOrderedResult() {
  const zul::SharedPtr<QORPolyInterferenceList> list = GetResult();
  // Ids are swapped before sorting, so that the sort sees each pair in its final order.
  if (list && _swaps) list->SetLowerIdsFirst();
  if (list && _sorts) list->Sort();
  return list;
}

QORPolyInterfACMOper::QORPolyInterfACMOper(const QORTolerance& tolerance)
    : QORPolyInterfCrossingOper(tolerance,
                                std::make_unique<CrossingBuilderFactoryOf<QORPolyACMInterfBuilder>>()) {}

zul::SharedPtr<QORPolyACMInterfList> QORPolyInterfACMOper::GetCollisions() {
  const zul::SharedPtr<QORPolyInterferenceList> list = GetOrderedResult();
  // Null means that there is no result, as distinct from an empty list.
  return list ? zul::MakeShared<QORPolyACMInterfList>(*list) : nullptr;
}

QORPolyInterfCollisionOper::QORPolyInterfCollisionOper(const QORTolerance& tolerance)
    : QORPolyInterfCrossingOper(
          tolerance, std::make_unique<CrossingBuilderFactoryOf<QORPolyCollisionInterfBuilder>>()) {}

zul::SharedPtr<QORPolyCollisionInterfList> QORPolyInterfCollisionOper::GetCollisions() {
  const zul::SharedPtr<QORPolyInterferenceList> list = GetOrderedResult();
  return list ? zul::MakeShared<QORPolyCollisionInterfList>(*list) : nullptr;
}
