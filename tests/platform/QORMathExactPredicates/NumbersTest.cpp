/*
 * Checks the exact number type, its conversion to double and the interval type against rationals,
 * which carry no rounding error. Random doubles feed both sides, the same operations run on each,
 * and the results must be equal, correctly rounded or enclosed by the bounds. The rounding and
 * interval checks run under InEveryRoundingMode, so they must hold whatever mode is set.
 */
#include <gtest/gtest.h>

#include <vector>

#include "QORExpSignOf.h"
#include "RandomCases.h"
#include "Rational.h"

using Number = QORExpFloatRingExtension;
using test::Random;
using test::Rational;

namespace {

// Mixes small integers, which make zeros and cancellation frequent, with values across the whole
// exponent range down to subnormals, and with ordinary magnitudes.
double RandomDouble(Random& random) {
  switch (test::UniformInt(random, 0, 4)) {
    case 0:
      return test::UniformInt(random, -3, 3);
    case 1:
      return std::ldexp(test::Uniform(random, -1, 1), test::UniformInt(random, -1074, 1023));
    default:
      return test::Uniform(random, -1000, 1000);
  }
}

// Rebuilds the number from its fields: digits holds 64-bit words, lowest first, and exponent
// counts bits. For example, digits {0, 1} with exponent -64 is 2^64 / 2^64 = 1. The sign is held
// apart from the magnitude and must be 0 for zero.
bool AreEqual(const Number& number, const Rational& expected) {
  Rational value = 0;
  for (std::size_t i = number.digits.size(); i-- > 0;) {
    // The word goes over in two 32-bit halves because unsigned long has only 32 bits on some
    // platforms.
    const mpz_class word = (mpz_class(static_cast<unsigned long>(number.digits[i] >> 32)) << 32) +
                           static_cast<unsigned long>(number.digits[i] & 0xFFFFFFFF);
    value = value * Rational(mpz_class(1) << 64) + word;
  }
  // A shift count can't be negative, so the power is built from the absolute exponent and then
  // multiplied or divided by.
  const Rational power(mpz_class(1) << std::abs(number.exponent));
  value = number.exponent >= 0 ? Rational(value * power) : Rational(value / power);
  return number.sign == sgn(expected) && value * number.sign == expected;
}

}  // namespace

TEST(FloatRingExtension, ComputesExactly) {
  Random random(2);
  for (int i = test::Cases(20000); i > 0; --i) {
    // Random sums of products, up to degree 30, from a pool of earlier results.
    std::vector<Number> numbers;
    std::vector<Rational> expected;
    std::vector<int> degrees;
    for (int step = 0; step < 20; ++step) {
      const int size = static_cast<int>(numbers.size());
      const int operation = size < 3 ? 0 : test::UniformInt(random, 0, 4);
      // With an empty pool the indices are mere fillers: operation is then 0, and the test below
      // stops before it reads degrees[a].
      const int a = size ? test::UniformInt(random, 0, size - 1) : 0,
                b = size ? test::UniformInt(random, 0, size - 1) : 0;
      // A product that would pass degree 30 is replaced by a fresh double, which keeps the numbers
      // from growing without bound. Degrees 16 and 15, for instance, would give 31.
      if (operation == 0 || (operation >= 3 && degrees[a] + degrees[b] > 30)) {
        const double value = RandomDouble(random);
        numbers.push_back(value);
        expected.push_back(Rational(value));
        degrees.push_back(1);
      } else if (operation >= 3) {
        numbers.push_back(numbers[a] * numbers[b]);
        expected.push_back(expected[a] * expected[b]);
        degrees.push_back(degrees[a] + degrees[b]);
      } else {
        numbers.push_back(operation == 1 ? numbers[a] + numbers[b] : numbers[a] - numbers[b]);
        expected.push_back(expected[a] + (operation == 1 ? 1 : -1) * expected[b]);
        degrees.push_back(std::max(degrees[a], degrees[b]));
      }
      ASSERT_TRUE(AreEqual(numbers.back(), expected.back()));
    }
    const int a = test::UniformInt(random, 0, 19), b = test::UniformInt(random, 0, 19);
    // Only the sign of compare is relied on, not its size.
    ASSERT_EQ(cmp(expected[a], expected[b]) > 0, numbers[a].compare(numbers[b]) > 0);
    ASSERT_EQ(expected[a] == expected[b], numbers[a].compare(numbers[b]) == 0);
  }
}

TEST(FloatRingExtension, EstimatesAreTheNearestDoubles) {
  Random random(3);
  for (int i = test::Cases(100000); i > 0; --i) {
    // Sums that lie on, or next to, the middle between two doubles, down to the smallest ones.
    const double big =
        std::ldexp(1.0 + test::UniformInt(random, 0, 7) * 0x1p-52, test::UniformInt(random, -1074, 900));
    // When big is a normal power of two 2^e and the factor is 1, the sum is 2^e + 2^(e-53),
    // exactly midway between 2^e and the next double. A nonzero little then tips it to one side by
    // far less than a double can show.
    const double half = std::ldexp(big, -53) * test::UniformInt(random, -2, 2);
    const double little = std::ldexp(test::UniformInt(random, -1, 1), test::UniformInt(random, -1074, -1000));
    const Number sum = Number(big) + Number(half) + Number(little);
    const Rational expected = Rational(big) + Rational(half) + Rational(little);
    const double factor = i % 2 ? test::UniformInt(random, 1, 9) : test::Uniform(random, 0.5, 2);
    test::InEveryRoundingMode([&] {
      ASSERT_EQ(test::Nearest(expected), sum.Estimate());
      const Number product = sum * Number(factor);  // its quotient is the same tie again
      ASSERT_EQ(test::Nearest(expected), Number::Quotient(product, Number(factor)));
      const double other = test::Uniform(random, -1000, 1000);
      const Rational quotient = expected / Rational(other);
      // Results close to the subnormal range, which begins below 2^-1022, are left out for this
      // arbitrary divisor.
      if (std::fabs(quotient.get_d()) > 0x1p-1020) {
        ASSERT_EQ(test::Nearest(quotient), Number::Quotient(sum, Number(other)));
      }
    });
    // A failed ASSERT returns only from the lambda, so the loop has to be ended here.
    if (HasFatalFailure()) return;
  }
  EXPECT_EQ(INFINITY, (Number(1e300) * Number(1e300)).Estimate());
  // Both products are far beyond the largest double, yet their quotient is about 3, so Quotient
  // can't go through two estimates.
  EXPECT_EQ(3e300 / 1e300, Number::Quotient(Number(1e300) * Number(3e300), Number(1e300) * Number(1e300)));
}

TEST(Interval, HoldsTheExactResultInEveryRoundingMode) {
  Random random(4);
  for (int i = test::Cases(100000); i > 0; --i) {
    double values[6];
    int operations[5];
    for (double& value : values) value = RandomDouble(random);
    for (int& operation : operations) operation = test::UniformInt(random, 0, 3);
    // The operands are drawn beforehand, so the same chain of operations is replayed in each mode.
    test::InEveryRoundingMode([&] {
      QORExpInterval interval(values[0]);
      Rational expected(values[0]);
      for (int k = 0; k < 5; ++k) {
        const QORExpInterval other(values[k + 1]);
        const Rational exact(values[k + 1]);
        // A rational can't be divided by zero, so both sides skip the step and stay in line.
        if (operations[k] == 3 && exact == 0) continue;
        if (operations[k] == 0) interval += other, expected += exact;
        if (operations[k] == 1) interval -= other, expected -= exact;
        if (operations[k] == 2) interval *= other, expected *= exact;
        if (operations[k] == 3) interval /= other, expected /= exact;
        ASSERT_FALSE(std::isnan(interval.lower) || std::isnan(interval.upper));
        // An infinite bound holds trivially and has to be tested first, as a rational can't
        // represent it.
        ASSERT_TRUE(interval.lower == -INFINITY || Rational(interval.lower) <= expected);
        ASSERT_TRUE(interval.upper == INFINITY || Rational(interval.upper) >= expected);
      }
    });
    if (HasFatalFailure()) return;
  }
  // The divisor spans zero, so the quotient may have either sign; -2 is the answer for a sign that
  // can't be decided. Multiplying by an exact zero must still give exact zero.
  const QORExpInterval x(0.1), unknown = x / QORExpInterval(-1, 1);
  EXPECT_TRUE((x - x).IsZero());
  EXPECT_TRUE((unknown * QORExpInterval(0)).IsZero());
  EXPECT_EQ(-2, QORExpIntervalSign(unknown));
}
