/*
 * Turns the search for the smallest cost into one for the largest distance by giving squares of
 * distances a minus sign, for pairs and boxes alike.
 */
#pragma once

#include <algorithm>

#include "MeasureGoal.h"

namespace Poly::Measures {

/// Looks for the two points that are farthest apart.
class LargestDistance : public MeasureGoal {
 public:
  double GetCost(const Element& first, const Element& second, Util::Points& at) const override {
    return -Largest(first, second, &at);
  }
  double BoundingVolumeToBoundingVolumeMeasure(const QORMathBox& first,
                                               const QORMathBox& second) const override {
    return -Util::SqDistanceMax_BoxBox(first, second);
  }
  QORMathVector GetDirection(const QORMathVector& way, const QORMathVector&,
                             const QORMathVector&) const override {
    return -way.Normalized();
  }
  double GetBound(const Ways& ways) const override {
    // The way along can have either sign: from -5 to 3 with 2 aside, the farthest is 5 and the
    // bound -29.
    const double along = std::max(-ways.least, ways.most);
    return -(along * along + ways.aside * ways.aside);
  }
};

}  // namespace Poly::Measures
