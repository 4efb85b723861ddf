/*
 * Checks exact fractions and their floating-point filter against rationals by applying the same
 * operations to all three forms. The random test grows expressions from its own earlier results
 * and demands the right sign and estimate from the exact form, while the filter may answer -2 for
 * undecided but must not give a wrong sign. Two smaller tests fix how denominators are compared,
 * kept and left undetermined.
 */
#include <gtest/gtest.h>

#include <vector>

#include "PolyExactCoordinates.h"
#include "RandomCases.h"
#include "Rational.h"

using namespace Poly::Exact;
using test::Rational;
using test::UniformInt;

namespace {

/// One value in the forms under test and as a rational.
struct Value {
  FilteredFraction filtered;
  Fraction exact;
  Rational expected;
};

// Takes generic operations such as std::plus, so the three forms cannot drift apart in what was
// computed.
template <class Operation>
Value Apply(const Operation& operation, const Value& a, const Value& b) {
  return {operation(a.filtered, b.filtered), operation(a.exact, b.exact), operation(a.expected, b.expected)};
}

/// Random expressions whose terms cancel, underflow and overflow, over denominators that differ by less than
/// their rounding.
TEST(ExactFractions, FilterIsNeverWrongAndFractionsAreExact) {
  test::Random random(1);
  int decided = 0, all = 0;
  test::InEveryRoundingMode([&] {
    for (int i = 0; i < test::Cases(15000); ++i) {
      // Odd rounds keep exponents within 3, so that terms cancel. Even rounds go up to 600, where
      // a product such as 2^600 * 2^600 is beyond the range of doubles.
      const int range = i % 2 ? 3 : 600;
      const auto any = [&] {
        return std::ldexp(test::Uniform(random, -1, 1), UniformInt(random, -range, range));
      };
      std::vector<Value> values;
      const double above = any(), below = any();
      for (int k = 0; k < 2; ++k) {
        // At most 1e-17 of below, which is less than half the spacing of doubles there.
        // Denominators that differ can thus round to the same double.
        const double x = any(), tiny = below * test::Uniform(random, 0, 1e-17);
        values.push_back({x, x, x});
        values.push_back({{above, FilteredValue(below) + tiny},
                          {above, QORExpFloatRingExtension(below) + tiny},
                          Rational(above) / (Rational(below) + tiny)});
      }
      for (int k = 0; k < 6; ++k) {
        const int last = static_cast<int>(values.size()) - 1;
        // Both may be the same entry, so a difference can be exactly zero.
        const Value &a = values[UniformInt(random, 0, last)], &b = values[UniformInt(random, 0, last)];
        const int operation = UniformInt(random, 0, 2);
        const Value c = operation == 0   ? Apply(std::plus(), a, b)
                        : operation == 1 ? Apply(std::minus(), a, b)
                                         : Apply(std::multiplies(), a, b);
        ASSERT_EQ(sgn(c.expected), c.exact.GetSign()) << i;
        const int sign = GetFilteredFractionSign(c.filtered);
        ASSERT_TRUE(sign == -2 || sign == sgn(c.expected)) << i;
        decided += sign != -2, ++all;
        // Larger values are left out so that the nearest double is finite.
        if (abs(c.expected) < 1e300) {
          const double nearest = test::Nearest(c.expected);
          ASSERT_EQ(nearest, c.exact.Estimate()) << i;
          // What is left is only the rounding of nearest, the hardest sign for the filter; it is 0
          // when the value is itself a double.
          const int side = GetFilteredFractionSign(c.filtered - nearest);
          ASSERT_TRUE(side == -2 || side == sgn(c.expected - nearest)) << i;
        }
        // Results feed later operations, which makes the expressions deeper. The references a and
        // b may dangle after this.
        values.push_back(c);
      }
    }
  });
  // Without this, a filter that answers -2 every time would pass.
  EXPECT_GT(decided, all / 2);
}

/// Both denominators are left over from a cancellation, which enlarges their
/// error beyond that of the numerators.
TEST(ExactFractions, DenominatorsThatOnlyLookAlikeAreNotTakenAsEqual) {
  // Doubles near 1024 are about 2.3e-13 apart, so adding 1e-13 is rounded away and both
  // denominators show the value 1. Comparing the numerators alone would then give 1 - (1 + 1e-14),
  // a wrong -1.
  const auto denominator = [](double tiny) { return FilteredValue(1024) + tiny - 1023; };
  const FilteredFraction a(1.0, denominator(0)), b(1 + 1e-14, denominator(1e-13));
  ASSERT_EQ(a.denominator.value, b.denominator.value);
  EXPECT_NE(-1, GetFilteredFractionSign(a - b)) << "a is 1, b is below 1";
}

TEST(ExactFractions, KeepCommonDenominatorsAndStayUndetermined) {
  Fraction x(1.0, 3.0);
  // Equal denominators are kept, giving -1/3 rather than -3/9. Adding 2/-6 next multiplies
  // crosswise: -1 * -6 + 2 * 3 = 12 over 3 * -6 = -18, with the sign left in the denominator.
  x -= Fraction(2.0, 3.0);
  EXPECT_EQ(3, x.denominator.Estimate());
  x += Fraction(2.0, -6.0);
  EXPECT_EQ(12, x.numerator.Estimate());
  EXPECT_EQ(-18, x.denominator.Estimate());
  // A default fraction has no determined sign, and sums and products with it must pass that on.
  for (const Fraction& y : {Fraction(), x + Fraction(), Fraction() * x}) EXPECT_EQ(-2, y.GetSign());
  EXPECT_EQ(0u, (FilteredFraction(1.0) - 2.0).denominator.count);
}

}  // namespace
