#include "QORPolyBVHDirectionalMinimalDistance.h"

#include <limits>

#include "MeasureGoal.h"

using namespace Poly::Measures;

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
  double BoundingVolumeToBoundingVolumeMeasure(const QORMathBox& first,
                                               const QORMathBox& second) const override {
    double square;
    return Util::SqDistanceMinDir_BoxBox(first, second, _direction, _epsilon, square) ? square : Never;
  }
  QORMathVector GetDirection(const QORMathVector& way, const QORMathVector& normalOfFirst,
                             const QORMathVector& normalOfSecond) const override {
    // Surfaces that touch have a normal in common, and places that miss each other lie apart sideways.
    const auto ahead = [this](const QORMathVector& v) { return v * _direction < 0 ? -v : v; };
    const QORMathVector normal = ahead(normalOfFirst) + ahead(normalOfSecond);
    if (normal != QORMathVector()) return normal.Normalized();
    const QORMathVector sideways = way - _direction * (way * _direction);
    return sideways.Norm() > 2 * _epsilon ? sideways.Normalized() : _direction;
  }
  double GetBound(const Ways& ways) const override {
    if (ways.least <= _epsilon) return 0;
    // Up to true contact: with the epsilon taken off, no part of two parallel faces could be left out.
    const double speed = ways.direction * _direction, way = ways.least / speed;
    return speed > 0 ? way * way : Never;
  }
  double GetBound(const Element&, const QORMathBox&) const override { return 0; }

 private:
  QORMathVector _direction;
  double _epsilon;
};

}  // namespace

std::unique_ptr<MeasureGoal> QORPolyBVHDirectionalMinimalDistance::MakeGoal(
    const QORMathTransformation& fromWorld, bool isReversed) const {
  if (_direction == QORMathVector() || !(QORMathPoint() + _direction).IsFinite()) return nullptr;
  const QORMathVector direction = fromWorld * _direction.Normalized();
  return std::make_unique<WayToContact>(isReversed ? -direction : direction, GetTol().GetLengthEpsilon());
}
