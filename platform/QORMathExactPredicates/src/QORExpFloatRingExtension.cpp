// Numbers of any length with a binary exponent. Sums, differences and products of doubles are dyadic
// fractions, so they can be held without any error as a whole number times a power of two, and a sign is
// exact. This file has the arithmetic by hand, in words of 64 bits, the lowest first: schoolbook methods,
// since nearly all numbers have fewer than eight words. `Quotient` divides only once, at the end, and rounds
// to the nearest double.
//
// A double loses the zeros at the lower end of its mantissa, so that products of small whole numbers stay
// short. Later results only lose zero words at the upper end (`Trim`).

#include "QORExpFloatRingExtension.h"

#include <algorithm>
#include <bit>

namespace {

using Number = QORExpFloatRingExtension;
using Digits = Number::Digits;
using Word = std::uint64_t;
__extension__ using DoubleWord = unsigned __int128;

void Trim(Number& number) {
  const Word* words = number.digits.data();
  std::size_t size = number.digits.size();
  while (size > 0 && words[size - 1] == 0) --size;
  number.digits.Shrink(size);
  if (size == 0) number.sign = number.exponent = 0;
}

/// The exponent just above the highest bit.
std::int32_t Top(const Number& number) {
  const std::size_t size = number.digits.size();
  return number.exponent + static_cast<std::int32_t>(64 * size) - std::countl_zero(number.digits[size - 1]);
}

/// Writes `from` moved up by `shift` bits; `to` holds zeros.
void ShiftUp(const Word* from, std::size_t count, std::size_t shift, Word* to, std::size_t size) {
  const std::size_t whole = shift / 64;
  const int bits = shift % 64;
  Word below = 0;
  for (std::size_t i = 0; i < count; ++i) {
    to[whole + i] = from[i] << bits | below;
    below = from[i] >> 1 >> (63 - bits);
  }
  if (whole + count < size) to[whole + count] = below;
}

/// a += b
void Add(Word* a, const Word* b, std::size_t count) {
  Word carry = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const DoubleWord sum = static_cast<DoubleWord>(a[i]) + b[i] + carry;
    a[i] = static_cast<Word>(sum);
    carry = static_cast<Word>(sum >> 64);
  }
  for (std::size_t i = count; carry; ++i) carry = ++a[i] == 0;
}

/// a -= b; true when the result is negative, and then a holds its absolute value.
bool Subtract(Word* a, std::size_t size, const Word* b, std::size_t count) {
  Word borrow = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const DoubleWord difference = static_cast<DoubleWord>(a[i]) - b[i] - borrow;
    a[i] = static_cast<Word>(difference);
    borrow = static_cast<Word>(difference >> 64) & 1;
  }
  for (std::size_t i = count; borrow && i < size; ++i) borrow = a[i]-- == 0;
  if (!borrow) return false;
  Word carry = 1;
  for (std::size_t i = 0; i < size; ++i) {
    a[i] = ~a[i] + carry;
    carry &= a[i] == 0;
  }
  return true;
}

Number FromDoubleWord(DoubleWord value, int sign, std::int32_t exponent) {
  if (value == 0) return Number(0, 0, 0);
  const Word high = static_cast<Word>(value >> 64);
  Number result(high != 0 ? 2 : 1, sign, exponent);
  result.digits.data()[0] = static_cast<Word>(value);
  if (high != 0) result.digits.data()[1] = high;
  return result;
}

Number Sum(const Number& a, const Number& b, int signOfB) {
  if (b.sign == 0) return a;
  if (a.sign == 0) {
    Number result = b;
    result.sign = signOfB;
    return result;
  }
  const bool isAFiner = a.exponent <= b.exponent;
  const Number& fine = isAFiner ? a : b;
  const Number& coarse = isAFiner ? b : a;
  const int signOfFine = isAFiner ? a.sign : signOfB, signOfCoarse = isAFiner ? signOfB : a.sign;
  const std::int32_t shift = coarse.exponent - fine.exponent;
  if (a.digits.size() == 1 && b.digits.size() == 1 && shift < 64) {
    const DoubleWord high = static_cast<DoubleWord>(coarse.digits[0]) << shift, low = fine.digits[0];
    if (signOfFine == signOfCoarse) return FromDoubleWord(high + low, signOfFine, fine.exponent);
    return high > low ? FromDoubleWord(high - low, signOfCoarse, fine.exponent)
                      : FromDoubleWord(low - high, signOfFine, fine.exponent);
  }
  const std::size_t size =
      (std::max(Top(fine), Top(coarse)) - fine.exponent) / 64 + 1;  // with a bit for the carry

  Number result(size, signOfCoarse, fine.exponent);
  Word* words = result.digits.data();
  const std::size_t count = fine.digits.size();
  ShiftUp(coarse.digits.data(), coarse.digits.size(), shift, words, size);
  if (signOfFine == result.sign)
    Add(words, fine.digits.data(), count);
  else if (Subtract(words, size, fine.digits.data(), count))
    result.sign = signOfFine;
  Trim(result);
  return result;
}

/// The 64 leading bits, the highest of them set, and whether anything but zeros follows.
struct Leading {
  Word bits;
  bool isMoreBelow;
  std::int64_t exponent;  ///< of the lowest of the 64 bits
};

Leading LeadingBits(const Number& number) {
  const Digits& digits = number.digits;
  const std::size_t top = digits.size() - 1;
  const int shift = std::countl_zero(digits[top]);
  Leading leading{digits[top] << shift, false, number.exponent + 64 * static_cast<std::int64_t>(top) - shift};
  std::size_t rest = top;
  if (shift > 0 && top > 0) {
    leading.bits |= digits[top - 1] >> (64 - shift);
    leading.isMoreBelow = digits[top - 1] << shift != 0;
    --rest;
  }
  for (std::size_t i = 0; i < rest && !leading.isMoreBelow; ++i) leading.isMoreBelow = digits[i] != 0;
  return leading;
}

/// The double nearest to the leading bits and what follows them, ties to even, built from bits so that the
/// thread's rounding mode does not matter.
double Rounded(const Leading& leading, int sign) {
  const std::int64_t top = leading.exponent + 63;
  Word bits;
  if (top > 1023) {
    bits = 0x7FFull << 52;
  } else if (top < -1075) {
    bits = 0;
  } else {
    const int precision = static_cast<int>(top >= -1022 ? 53 : 53 + top + 1022);
    const Word kept = precision == 0 ? 0 : leading.bits >> (64 - precision);
    const Word dropped = leading.bits << precision;
    constexpr Word half = 1ull << 63;
    const bool isUp = dropped > half || (dropped == half && (leading.isMoreBelow || (kept & 1)));
    // A carry out of the mantissa moves the exponent up by itself.
    bits = kept + isUp + (top >= -1022 ? static_cast<Word>(top + 1022) << 52 : 0);
  }
  return std::bit_cast<double>(bits | (sign < 0 ? 1ull << 63 : 0));
}

}  // namespace

QORExpFloatRingExtension::QORExpFloatRingExtension(double value) : digits(1), sign(0), exponent(0) {
  const Word bits = std::bit_cast<Word>(value);
  const int power = static_cast<int>(bits >> 52 & 0x7FF);
  Word mantissa = bits & ((1ull << 52) - 1);
  if (power != 0) mantissa |= 1ull << 52;
  if (mantissa == 0) {
    digits.Shrink(0);
    return;
  }
  const int zeros = std::countr_zero(mantissa);
  digits.data()[0] = mantissa >> zeros;
  exponent = std::max(power, 1) - 1075 + zeros;
  sign = bits >> 63 ? -1 : 1;
}

QORExpSign_t QORExpFloatRingExtension::compare(const QORExpFloatRingExtension& other) const {
  if (sign != other.sign) return sign < other.sign ? QORExpNegative : QORExpPositive;
  // Fractions ask this of their denominators, which mostly are copies of each other.
  const Word* words = digits.data();
  if (exponent == other.exponent && std::equal(words, words + digits.size(), other.digits.data(),
                                               other.digits.data() + other.digits.size()))
    return QORExpZero;
  return static_cast<QORExpSign_t>((*this - other).sign);
}

double QORExpFloatRingExtension::Estimate() const {
  return digits.size() == 0 ? 0.0 : Rounded(LeadingBits(*this), sign);
}

double QORExpFloatRingExtension::Quotient(const QORExpFloatRingExtension& numerator,
                                          const QORExpFloatRingExtension& denominator) {
  if (numerator.sign == 0) return 0.0;
  const Leading above = LeadingBits(numerator), below = LeadingBits(denominator);
  const int sign = numerator.sign * denominator.sign;

  // 63 or 64 bits of the quotient, wrong by at most 2 because of what follows the leading bits.
  Word quotient = static_cast<Word>((static_cast<DoubleWord>(above.bits) << 63) / below.bits);
  std::int64_t exponent = above.exponent - below.exponent - 63;
  const auto normalized = [&](bool isMoreBelow) {
    const int shift = std::countl_zero(quotient);
    return Leading{quotient << shift, isMoreBelow, exponent - shift};
  };
  // Halfway between two normal doubles the last nine bits are zeros.
  const bool isNormal = exponent + 62 >= -1022;
  const Word lastBits = quotient & 0x1FF;
  if (isNormal && lastBits > 8 && lastBits < 0x1F8) return Rounded(normalized(true), sign);

  // Too close to a tie: the exact remainder decides.
  Number dividend = numerator, divisor = denominator;
  dividend.sign = divisor.sign = 1;
  divisor.exponent += static_cast<std::int32_t>(exponent);
  Number whole(1.0);
  whole.digits.data()[0] = quotient;
  Number remainder = dividend - divisor * whole;
  while (remainder.sign < 0) {
    remainder = remainder + divisor;
    --quotient;
  }
  while (remainder.compare(divisor) >= 0) {
    remainder = remainder - divisor;
    ++quotient;
  }
  return Rounded(normalized(remainder.sign != 0), sign);
}

QORExpFloatRingExtension QORExpFloatRingExtension::operator-() const {
  Number result = *this;
  result.sign = -sign;
  return result;
}

QORExpFloatRingExtension& QORExpFloatRingExtension::operator*=(const QORExpFloatRingExtension& other) {
  return *this = *this * other;
}

QORExpFloatRingExtension operator+(const QORExpFloatRingExtension& a, const QORExpFloatRingExtension& b) {
  return Sum(a, b, b.sign);
}

QORExpFloatRingExtension operator-(const QORExpFloatRingExtension& a, const QORExpFloatRingExtension& b) {
  return Sum(a, b, -b.sign);
}

QORExpFloatRingExtension operator*(const QORExpFloatRingExtension& a, const QORExpFloatRingExtension& b) {
  const int sign = a.sign * b.sign;
  if (sign == 0) return Number(0, 0, 0);
  const std::size_t countA = a.digits.size(), countB = b.digits.size();
  if (countA == 1 && countB == 1)
    return FromDoubleWord(static_cast<DoubleWord>(a.digits[0]) * b.digits[0], sign, a.exponent + b.exponent);
  Number result(countA + countB, sign, a.exponent + b.exponent);
  Word* words = result.digits.data();
  const Word *first = a.digits.data(), *second = b.digits.data();
  for (std::size_t i = 0; i < countA; ++i) {
    Word carry = 0;
    for (std::size_t j = 0; j < countB; ++j) {
      const DoubleWord sum = static_cast<DoubleWord>(first[i]) * second[j] + words[i + j] + carry;
      words[i + j] = static_cast<Word>(sum);
      carry = static_cast<Word>(sum >> 64);
    }
    words[i + countB] = carry;
  }
  Trim(result);
  return result;
}
