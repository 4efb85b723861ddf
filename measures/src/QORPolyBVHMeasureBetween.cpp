#include "QORPolyBVHMeasureBetween.h"

#include <utility>

#include "Placements.h"
#include "QORGetEnv.h"
#include "QORSoftwareConfiguration.h"

HRESULT QORPolyBVHMeasureBetween::SetOperands(QORBVHTree* first, QORBVHTree* second,
                                              const QORMathTransformation* positionOfFirst,
                                              const QORMathTransformation* positionOfSecond) {
  if (!first || !second || !IsFinite(positionOfFirst) || !IsFinite(positionOfSecond)) return E_INVALIDARG;
  Replace({first, OrIdentity(positionOfFirst)}, {second, OrIdentity(positionOfSecond)});
  return S_OK;
}

HRESULT QORPolyBVHMeasureBetween::SetFirstOperand(QORBVHTree* tree, const QORMathTransformation* position) {
  if (!tree || !IsFinite(position)) return E_INVALIDARG;
  Replace({tree, OrIdentity(position)}, _second);
  return S_OK;
}

HRESULT QORPolyBVHMeasureBetween::SetSecondOperand(QORBVHTree* tree, const QORMathTransformation* position) {
  if (!tree || !IsFinite(position)) return E_INVALIDARG;
  Replace(_first, {tree, OrIdentity(position)});
  return S_OK;
}

void QORPolyBVHMeasureBetween::Replace(Operand first, Operand second) {
  Reboot();
  _first = std::move(first), _second = std::move(second);
}

void QORPolyBVHMeasureBetween::Reboot() {
  _first = _second = {};
  _ceiling = -1;
}

void QORPolyBVHMeasureBetween::SetSoftwareConfiguration(const QORSoftwareConfiguration* configuration) {
  if (!configuration)
    _convergesOnCells = QORGetEnv("MeasureBetween_ForceQSortOptimization") != nullptr;
  else if (GetZULLevel(configuration, "QORPolyBVHMeasureBetween") >=
           QORZULVersionLevel_MeasureBetween_QSortOptim_CellConvergence)
    _convergesOnCells = true;
}

HRESULT QORPolyBVHMeasureBetween::SetObserver(QORPolyBVHMeasureBetweenObserver* observer) {
  if (observer && _observer) return E_FAIL;
  _observer = observer;
  return S_OK;
}

HRESULT QORPolyBVHMeasureBetween::Run(QORBVHTree* first, QORBVHTree* second,
                                      const QORMathTransformation* positionOfFirst,
                                      const QORMathTransformation* positionOfSecond) {
  const HRESULT result = SetOperands(first, second, positionOfFirst, positionOfSecond);
  return FAILED(result) ? result : Run();
}

HRESULT QORPolyBVHMeasureBetween::GetResultPolyPoints(zul::SharedPtr<QORIPolyPoint>& first,
                                                      zul::SharedPtr<QORIPolyPoint>& second) const {
  first = second = nullptr;
  return S_FALSE;
}
