#include "QORPolyBVHMinimalDistance.h"

#include "SmallestDistance.h"

std::unique_ptr<MeasureGoal> QORPolyBVHMinimalDistance::MakeGoal(const QORMathTransformation&) const {
  return std::make_unique<SmallestDistance>();
}

HRESULT QORPolyBVHMinimalDistance::Run() {
  if (!_observer) return QORPolyBVHMeasureBetween::Run();
  _observer->SetInputs(GetTol(), _first.isInfinite, _second.isInfinite, _first.tree.get(), _second.tree.get(),
                       _first.position, _second.position);
  _observer->BeginRun();
  const HRESULT result = QORPolyBVHMeasureBetween::Run();
  double value;
  QORMathPoint first, second;
  DistanceType type;
  const bool hasResult = GetResult(value, first, second, type) == S_OK;
  _observer->SetResult(hasResult, value, first, second, type);
  _observer->EndRun();
  return result;
}
