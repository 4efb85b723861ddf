#include "QORPolyBVHMaximalDistance1To2.h"

#include "MeasureGoal.h"

namespace {

class LargestStray final : public MeasureGoal {
 public:
  double GetCost(const Element& first, const Element& second, Util::Points& at) const override {
    return -Farthest(first, second, &at);
  }
  double GetBound(const QORMathBox& first, const QORMathBox& second) const override {
    return -Util::SqDistanceMax_BoxBox(first, second);
  }
  QORMathVector GetDirection(const QORMathVector& way, const QORMathVector&,
                             const QORMathVector&) const override {
    return -way.Normalized();
  }
  double GetBound(const Ways& ways) const override {
    const double along = std::max(-ways.least, ways.most);
    return -(along * along + ways.aside * ways.aside);
  }
  double GetBound(const Element& endless, const QORMathBox& box) const override {
    // By the ball around the box.
    const double distance = std::sqrt(Smallest(endless, box.GetBoxCenter(), nullptr));
    const double bound = distance * (1 + 1e-14) + box.GetDiagonal().Norm() / 2;
    return -bound * bound;
  }
};

}  // namespace

std::unique_ptr<MeasureGoal> QORPolyBVHMaximalDistance1To2::MakeGoal(const QORMathTransformation&) const {
  return std::make_unique<LargestStray>();
}
