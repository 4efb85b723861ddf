/*
 * Measures with a new SmallestDistance goal, and wraps the inherited run so that an observer, when
 * there is one, gets the inputs before it and the outcome after it.
 */
#include "QORPolyBVHMinimalDistance.h"

#include "SmallestDistance.h"

using namespace Poly::Measures;

std::unique_ptr<MeasureGoal> QORPolyBVHMinimalDistance::MakeGoal(const QORMathTransformation&, bool) const {
  return std::make_unique<SmallestDistance>();
}

void QORPolyBVHMinimalDistance::Reboot() {
  // The observer goes too, so later runs are unobserved until another one is set.
  _observer.reset();
  QORPolyBVHDistanceBetween::Reboot();
}

HRESULT QORPolyBVHMinimalDistance::Run() {
  if (!_observer) return QORPolyBVHDistanceBetween::Run();
  _observer->SetInputs(GetTol(), _isFirstInfinite, _isSecondInfinite, _first.tree.get(), _second.tree.get(),
                       _first.position, _second.position);
  _observer->BeginRun();
  const HRESULT result = QORPolyBVHDistanceBetween::Run();
  double value;
  QORMathPoint first, second;
  DistanceType type;
  GetResult(value, first, second, type);
  _observer->SetResult(SUCCEEDED(result), value, first, second, type);
  _observer->EndRun();
  return result;
}
