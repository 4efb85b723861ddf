/*
 * Finds the smallest distance between two bodies and the point on each where it occurs. The bodies
 * are turned into data sets holding their trees, which become the operands of _measure; Run has it
 * search and GetResults hands out what it found. Data sets can be attached once, until
 * DetachDataSets or Reboot.
 */
#include "QORPolyBodyDistanceMin.h"

#include "QORPolyBodyBVHTreeBuilder.h"

using DataSet = GenericDistanceMinOper_DataSet;

DataSet* QORPolyBodyDistanceMin::BuildDetachedDataSet(QORPolyBody* body) {
  const auto tree = QORPolyBodyBVHTreeBuilder().Run(body);
  // The caller takes over the new object; Initialize does so with Attach.
  return tree && tree->GetRoot() ? new DataSet(tree) : nullptr;
}

HRESULT QORPolyBodyDistanceMin::Initialize(QORPolyBody* first, QORPolyBody* second) {
  if (_hasDataSets) return E_FAIL;
  const auto ofFirst = zul::SharedPtr<DataSet>::Attach(BuildDetachedDataSet(first));
  const auto ofSecond = zul::SharedPtr<DataSet>::Attach(BuildDetachedDataSet(second));
  return AttachDataSets(ofFirst.get(), ofSecond.get());
}

HRESULT QORPolyBodyDistanceMin::AttachDataSets(const DataSet* first, const DataSet* second) {
  if (_hasDataSets || !first || !second) return E_FAIL;
  _measure.SetFirstOperand(first->_tree.get());
  _measure.SetSecondOperand(second->_tree.get());
  _hasDataSets = true;
  return S_OK;
}

void QORPolyBodyDistanceMin::DetachDataSets() {
  _measure.Reboot();
  _hasDataSets = false;
}

HRESULT QORPolyBodyDistanceMin::Run() {
  if (const HRESULT result = _measure.Run(); FAILED(result)) return result;
  // Even a success code other than S_OK counts as a failure here.
  return _measure.GetResult(_distance, _onFirst, _onSecond) == S_OK ? S_OK : E_FAIL;
}

void QORPolyBodyDistanceMin::Reboot() {
  DetachDataSets();
  _distance = QORGetDefaultTolerance().GetInfinite();
  _onFirst = _onSecond = {};
}

HRESULT QORPolyBodyDistanceMin::GetResults(double& distance, QORMathPoint& first,
                                           QORMathPoint& second) const {
  // The distance is handed out even on failure, the points only on success.
  distance = _distance;
  if (_distance < 0) return E_FAIL;
  first = _onFirst, second = _onSecond;
  return S_OK;
}
