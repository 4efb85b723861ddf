/*
 * Makes a new LargestDistance goal on each call, whatever the transformation and flag.
 */
#include "QORPolyBVHMaximalDistance.h"

#include "LargestDistance.h"

using namespace Poly::Measures;

std::unique_ptr<MeasureGoal> QORPolyBVHMaximalDistance::MakeGoal(const QORMathTransformation&, bool) const {
  return std::make_unique<LargestDistance>();
}
