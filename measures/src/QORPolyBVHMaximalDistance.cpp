#include "QORPolyBVHMaximalDistance.h"

#include "LargestDistance.h"

std::unique_ptr<MeasureGoal> QORPolyBVHMaximalDistance::MakeGoal(const QORMathTransformation&, bool) const {
  return std::make_unique<LargestDistance>();
}
