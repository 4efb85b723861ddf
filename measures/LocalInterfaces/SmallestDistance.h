#pragma once

#include <algorithm>
#include <cmath>

#include "MeasureGoal.h"

namespace Poly::Measures {

/// Looks for the two elements that are closest together.
class SmallestDistance final : public MeasureGoal {
 public:
  double GetCost(const Element& first, const Element& second, Util::Points& at) const override {
    return Smallest(first, second, &at);
  }
  double BoundingVolumeToBoundingVolumeMeasure(const QORMathBox& first,
                                               const QORMathBox& second) const override {
    return first.SquareDistanceTo(second);
  }
  QORMathVector GetDirection(const QORMathVector& way, const QORMathVector& normalOfFirst,
                             const QORMathVector& normalOfSecond) const override {
    // Surfaces that run side by side are apart along their normals.
    const auto ahead = [&](const QORMathVector& v) { return v * way < 0 ? -v : v; };
    const QORMathVector normal = ahead(normalOfFirst) + ahead(normalOfSecond);
    constexpr double SideBySide =
        3.6;  // square length of two unit vectors together that are 37 degrees apart
    return (normal.SquareNorm() > SideBySide ? normal : way).Normalized();
  }
  double GetBound(const Ways& ways) const override { return ways.least > 0 ? ways.least * ways.least : 0; }
  double GetBound(const Element& endless, const QORMathBox& box) const override {
    // By the ball around the box.
    const double distance = std::sqrt(Smallest(endless, box.GetBoxCenter(), nullptr));
    constexpr double Rounding = 1e-14;
    const double bound = std::max(0.0, distance * (1 - Rounding) - box.GetDiagonal().Norm() / 2);
    return bound * bound;
  }
};

}  // namespace Poly::Measures
