/*
 * Compares the signs from orient3d and orient2d with determinants worked out in rationals, on
 * random points that are often degenerate. Each set of points is made and solved exactly once,
 * then given to the predicates under InEveryRoundingMode. A second test covers the guard that
 * switches the rounding mode and puts the old one back.
 */
#include <gtest/gtest.h>

#include <cfloat>

#include "QORExpRounding.h"
#include "QORExpShewchuk.h"
#include "RandomCases.h"
#include "Rational.h"

using test::Random;
using test::Rational;

namespace {

/// Rows of points whose determinants are of every kind: far from zero, within a few units of zero, exactly
/// zero.
struct Rows {
  // Row i of the 3D determinant is p[i] - p[i + 3], so the last three points are the ones
  // subtracted.
  double p[6][3];
};

double Scaled(Random& random, int exponents) {
  return std::ldexp(test::Uniform(random, -1, 1), test::UniformInt(random, -exponents, exponents));
}

Rows RandomRows(Random& random) {
  Rows rows;
  if (test::UniformInt(random, 0, 49) == 0) {  // differences that overflow, times tiny ones
    const int huge = test::UniformInt(random, 0, 2);
    for (auto& p : rows.p)
      for (int axis = 0; axis < 3; ++axis)
        p[axis] = test::Uniform(random, -1, 1) * (axis == huge ? DBL_MAX : 1e-9);
    return rows;
  }
  const int kind = test::UniformInt(random, 0, 5);
  if (kind == 0) {  // any exponents
    const int exponents = test::UniformInt(random, 0, 1) ? 1022 : 20;
    for (auto& p : rows.p)
      for (double& x : p) x = Scaled(random, exponents);
    if (test::UniformInt(random, 0, 1)) {
      // Copying both ends of a row makes two differences equal and the determinant exactly zero,
      // until the step below moves one coordinate to a neighbouring double.
      const int row = test::UniformInt(random, 0, 2), other = (row + 1) % 3;
      for (int axis = 0; axis < 3; ++axis) {  // two equal rows, up to the last bit of one coordinate
        rows.p[row][axis] = rows.p[other][axis];
        rows.p[row + 3][axis] = rows.p[other + 3][axis];
      }
      if (test::UniformInt(random, 0, 1)) rows.p[row][2] = std::nextafter(rows.p[row][2], 1e300);
    }
    return rows;
  }
  // Four points around a common plane, as the library's callers have them.
  const double scale = kind == 1 ? 1.0 : std::ldexp(1.0, test::UniformInt(random, -340, 340));
  // The offset moves only the base point far out. It is taken off u and v again, so the points
  // stay close together while their coordinates lose low bits to rounding.
  const double offset = kind == 2 ? 1e6 : 0;
  const auto coordinate = [&] {
    return kind <= 3 ? test::Uniform(random, -1, 1) + offset : double(test::UniformInt(random, -4, 4));
  };
  double a[3], u[3], v[3];
  for (int axis = 0; axis < 3; ++axis) {
    a[axis] = coordinate();
    u[axis] = coordinate() - offset;
    v[axis] = coordinate() - offset;
  }
  for (int i = 0; i < 4; ++i) {
    // Quarters from -2 to 2 are exact in binary. With the integer coordinates of kinds 4 and 5,
    // the points therefore lie exactly on the plane.
    const double s = test::UniformInt(random, -8, 8) / 4.0, t = test::UniformInt(random, -8, 8) / 4.0;
    for (int axis = 0; axis < 3; ++axis) {
      // The scale is a power of two, so it keeps exact points exact. Three factors of the largest
      // one, 2^340, make 2^1020, near the end of the double range.
      rows.p[i][axis] = (a[axis] + s * u[axis] + t * v[axis]) * scale;
      if (test::UniformInt(random, 0, 20) == 0)
        rows.p[i][axis] = std::nextafter(rows.p[i][axis], test::UniformInt(random, 0, 1) ? 1e300 : -1e300);
    }
  }
  // One shared last point turns the six-point form into the usual test of four points.
  for (int axis = 0; axis < 3; ++axis) rows.p[4][axis] = rows.p[5][axis] = rows.p[3][axis];
  return rows;
}

// Coordinates become rationals before they are subtracted, so differences that would overflow or
// round as doubles stay exact.
int ExactSign3D(const Rows& rows) {
  Rational m[3][3];
  for (int i = 0; i < 3; ++i)
    for (int axis = 0; axis < 3; ++axis)
      m[i][axis] = Rational(rows.p[i][axis]) - Rational(rows.p[i + 3][axis]);
  return sgn(Rational(m[0][0] * (m[1][1] * m[2][2] - m[1][2] * m[2][1]) -
                      m[0][1] * (m[1][0] * m[2][2] - m[1][2] * m[2][0]) +
                      m[0][2] * (m[1][0] * m[2][1] - m[1][1] * m[2][0])));
}

int ExactSign2D(const double* a, const double* b, const double* c, const double* d) {
  const auto difference = [](double x, double y) { return Rational(Rational(x) - Rational(y)); };
  return sgn(Rational(difference(a[0], c[0]) * difference(b[1], d[1]) -
                      difference(a[1], c[1]) * difference(b[0], d[0])));
}

}  // namespace

TEST(Signs, AgreeWithRationalsInEveryRoundingMode) {
  Random random(1);
  int zeros = 0;
  const int cases = test::Cases(1000000);
  for (int i = 0; i < cases; ++i) {
    const Rows rows = RandomRows(random);
    const auto& p = rows.p;
    const int expected3D = ExactSign3D(rows), expected2D = ExactSign2D(p[0], p[1], p[2], p[5]);
    zeros += expected3D == 0;
    test::InEveryRoundingMode([&] {
      ASSERT_EQ(expected3D, QORExpShewchuk::orient3d(p[0], p[1], p[2], p[3], p[4], p[5])) << "case " << i;
      ASSERT_EQ(expected2D, QORExpShewchuk::orient2d(p[0], p[1], p[2], p[5])) << "case " << i;
    });
    if (HasFatalFailure()) return;
  }
  // Without enough exact zeros the test would pass while hardly touching the hardest case, so more
  // than a tenth is demanded.
  EXPECT_GT(zeros, cases / 10) << "the generator no longer makes degenerate cases";
}

TEST(Rounding, GuardsNestAndGiveTheCallersModeBack) {
  std::fesetround(FE_UPWARD);
  {
    QORExpRounding outer;
    EXPECT_EQ(0, QORExpRounding::_GetRoundingMode());
    std::fesetround(FE_DOWNWARD);
    { QORExpRounding inner; }
    // The inner guard gives back the mode it found, FE_DOWNWARD, not the one from before the outer
    // guard.
    EXPECT_EQ(FE_DOWNWARD, std::fegetround());
  }
  // The mode is saved and nearest set before any check, so later tests don't run with upward
  // rounding even if a check fails.
  const int mode = std::fegetround();
  QORExpRounding::_SetNearestMode();
  EXPECT_EQ(FE_UPWARD, mode);
  EXPECT_EQ(0, QORExpRounding::_GetRoundingMode());
}
