#include "QORPolyBVHMinimalDistance.h"

#include <algorithm>

#include "MeasureGoal.h"

namespace {

class SmallestDistance final : public MeasureGoal {
 public:
  double GetCost(const Element& first, const Element& second, Util::Points& at) const override {
    return Smallest(first, second, &at);
  }
  double GetBound(const QORMathBox& first, const QORMathBox& second) const override {
    return first.SquareDistanceTo(second);
  }
  double GetBound(const QORMathVector&, double least, double) const override {
    return least > 0 ? least * least : 0;
  }
  double GetBound(const Element& endless, const QORMathBox& box) const override {
    // By the ball around the box.
    const QORMathPoint center = box.GetBoxCenter();
    const double distance = std::sqrt(Smallest(endless, center, nullptr));
    const double bound = std::max(0.0, distance * (1 - 1e-14) - box.GetDiagonal().Norm() / 2);
    return bound * bound;
  }
};

}  // namespace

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
