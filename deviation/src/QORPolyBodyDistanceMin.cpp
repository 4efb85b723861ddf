#include "QORPolyBodyDistanceMin.h"

#include "QORPolyBodyBVHTreeBuilder.h"

HRESULT QORPolyBodyDistanceMin::Initialize(QORPolyBody* first, QORPolyBody* second) {
  if (_isInitialized) return E_FAIL;
  const auto treeOfFirst = QORPolyBodyBVHTreeBuilder().Run(first),
             treeOfSecond = QORPolyBodyBVHTreeBuilder().Run(second);
  for (const auto& tree : {treeOfFirst, treeOfSecond})
    if (!tree || !tree->GetRoot()) return E_FAIL;
  _measure.SetFirstOperand(treeOfFirst.get());
  _measure.SetSecondOperand(treeOfSecond.get());
  _isInitialized = true;
  return S_OK;
}

void QORPolyBodyDistanceMin::Reboot() {
  _measure.Reboot();
  _isInitialized = false;
}

double QORPolyBodyDistanceMin::GetMinimalDistance() const {
  double distance;
  QORMathPoint first, second;
  GetResults(distance, first, second);
  return distance;
}

HRESULT QORPolyBodyDistanceMin::GetResults(double& distance, QORMathPoint& first,
                                           QORMathPoint& second) const {
  return _measure.GetResult(distance, first, second) == S_OK ? S_OK : E_FAIL;
}
