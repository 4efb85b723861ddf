#include "QORPolyBVHMaximalDistance1To2.h"

#include <cmath>

#include "LargestDistance.h"

using namespace Poly::Measures;

namespace {

/// No element strays farther from another one than their farthest points are apart.
class LargestStray final : public LargestDistance {
 public:
  double GetCost(const Element& first, const Element& second, Util::Points& at) const override {
    return -Farthest(first, second, &at);
  }
  using LargestDistance::GetBound;
  double GetBound(const Element& endless, const QORMathBox& box) const override {
    // By the ball around the box.
    const double distance = std::sqrt(Smallest(endless, box.GetBoxCenter(), nullptr));
    constexpr double Rounding = 1e-14;
    const double bound = distance * (1 + Rounding) + box.GetDiagonal().Norm() / 2;
    return -bound * bound;
  }
};

}  // namespace

std::unique_ptr<MeasureGoal> QORPolyBVHMaximalDistance1To2::MakeGoal(const QORMathTransformation&,
                                                                     bool) const {
  return std::make_unique<LargestStray>();
}
