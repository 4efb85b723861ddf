#include "QORPolyBVHDirectionalMinimalDistance.h"

#include <limits>

#include "MeasureGoal.h"

namespace {

constexpr double Never = std::numeric_limits<double>::infinity();

class WayToContact final : public MeasureGoal {
 public:
  WayToContact(const QORMathVector& direction, double epsilon)
      : _direction(direction.Normalized()), _epsilon(epsilon) {}

  double GetCost(const Element& first, const Element& second, Util::Points& at) const override {
    double square;
    if (first.kind != Element::IsPlane || second.kind == Element::IsPlane)
      return Way(first, second, _direction, _epsilon, square, &at) ? square : Never;
    // A plane is what others travel to; it travels as they do the other way.
    if (!Way(second, first, -_direction, _epsilon, square, &at)) return Never;
    std::swap(at.first, at.second);
    return square;
  }
  double GetBound(const QORMathBox& first, const QORMathBox& second) const override {
    double square;
    return Util::SqDistanceMinDir_BoxBox(first, second, _direction, _epsilon, square) ? square : Never;
  }
  QORMathVector GetDirection(const QORMathVector&, const QORMathVector& normalOfFirst,
                             const QORMathVector& normalOfSecond) const override {
    // Surfaces that touch have a normal in common.
    const auto ahead = [this](const QORMathVector& v) { return v * _direction < 0 ? -v : v; };
    const QORMathVector normal = ahead(normalOfFirst) + ahead(normalOfSecond);
    return normal == QORMathVector() ? _direction : normal.Normalized();
  }
  double GetBound(const Ways& ways) const override {
    if (ways.least <= _epsilon) return 0;
    const double speed = ways.direction * _direction;
    const double way = (ways.least - _epsilon) / speed;
    return speed > 0 ? way * way : Never;
  }
  double GetBound(const Element&, const QORMathBox&) const override { return 0; }

 private:
  QORMathVector _direction;
  double _epsilon;
};

}  // namespace

std::unique_ptr<MeasureGoal> QORPolyBVHDirectionalMinimalDistance::MakeGoal(
    const QORMathTransformation& fromWorld) const {
  return std::make_unique<WayToContact>(fromWorld * _direction, GetTol().GetLengthEpsilon());
}
