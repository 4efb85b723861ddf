/*
 * Tells whether two boxes may overlap when a transformation places the second one in the space of
 * the first. Each box becomes a centre and half sides; the centre is moved, and the absolute
 * matrix turns the half sides into those of an upright box around the moved one. The boxes miss
 * each other if their centres lie further apart along some axis than both half sides reach.
 */
#include "PolyDescendPairs.h"

#include <cmath>

namespace Poly {

namespace {
// More than the error of the few operations on a coordinate, relative to it.
constexpr double Rounding = 1e-15;

QORMathVector Absolute(const QORMathVector& v) { return {std::abs(v.x), std::abs(v.y), std::abs(v.z)}; }
}  // namespace

BoxOverlap::BoxOverlap(double tolerance, const QORMathTransformation* secondToFirst)
    : _tolerance(tolerance), _placed(secondToFirst && *secondToFirst != QORMathTransformation()) {
  if (!_placed) return;
  _toFirst = Motion(*secondToFirst);
  QORMathTransformation inverse;
  // Without an isometry that has an inverse, OverlapPlaced does not consult `_toSecond`, and the
  // test in the first frame decides alone.
  _rigid = secondToFirst->IsIsometry() && SUCCEEDED(secondToFirst->ComputeInverse(inverse));
  _toSecond = Motion(inverse);
}

BoxOverlap::Motion::Motion(const QORMathTransformation& t)
    : placement(t),
      absolute(Absolute(t.GetMatrix().GetColumn(1)), Absolute(t.GetMatrix().GetColumn(2)),
               Absolute(t.GetMatrix().GetColumn(3))),
      rounding(Absolute(t.GetVector()) * Rounding) {}

BoxOverlap::CenteredBox::CenteredBox(const QORPolyBoxf& box, double tolerance) {
  for (int axis = 0; axis < 3; ++axis) {
    const double low = box.low[axis], high = box.high[axis];
    center[axis] = 0.5 * (low + high);
    // From 2 to 6 with tolerance 0.5, the centre is 4 and the half side 2.5 plus 8e-15 for
    // rounding.
    half[axis] = 0.5 * (high - low) + Rounding * (std::abs(low) + std::abs(high)) + tolerance;
  }
}

bool BoxOverlap::Misses(const Motion& motion, const CenteredBox& moved, const CenteredBox& fixed) {
  const QORMathVector way = motion.placement * moved.center - fixed.center;
  const QORMathVector reach = motion.absolute * moved.half + fixed.half + motion.rounding;
  return std::abs(way.x) > reach.x || std::abs(way.y) > reach.y || std::abs(way.z) > reach.z;
}

bool BoxOverlap::OverlapPlaced(const QORPolyBoxf& first, const QORPolyBoxf& second) const {
  const CenteredBox a(first, _tolerance), b(second, 0.0);
  // The tolerance widens only the first box, so that it counts once.
  return !Misses(_toFirst, b, a) && !(_rigid && Misses(_toSecond, a, b));
}

}  // namespace Poly
