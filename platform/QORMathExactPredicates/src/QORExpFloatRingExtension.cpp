#include "QORExpFloatRingExtension.h"

#include <algorithm>
#include <bit>

namespace {

using Number = QORExpFloatRingExtension;
using Digits = Number::Digits;
using Word = std::uint64_t;
__extension__ using DoubleWord = unsigned __int128;

void Trim(Number& number) {
  while (number.digits.size() > 0 && number.digits[number.digits.size() - 1] == 0) number.digits.DropTop();
  if (number.digits.size() == 0) {
    number.sign = 0;
    number.exponent = 0;
  }
}

/// The digits moved up by `shift` bits, in `size` words, which must suffice.
Digits ShiftedUp(const Digits& digits, std::size_t shift, std::size_t size) {
  Digits result(size);
  Word* words = result.data();
  const Word* from = digits.data();
  const std::size_t whole = shift / 64, bits = shift % 64, count = digits.size();
  std::fill(words, words + whole, 0);
  if (bits == 0) {
    std::copy(from, from + count, words + whole);
    std::fill(words + whole + count, words + size, 0);
    return result;
  }
  Word below = 0;
  for (std::size_t i = 0; i < count; ++i) {
    words[whole + i] = (from[i] << bits) | below;
    below = from[i] >> (64 - bits);
  }
  words[whole + count] = below;
  std::fill(words + whole + count + 1, words + size, 0);
  return result;
}

Number Sum(const Number& a, const Number& b, int signOfB) {
  if (b.sign == 0) return a;
  if (a.sign == 0) {
    Number result = b;
    result.sign = signOfB;
    return result;
  }
  const bool aIsFiner = a.exponent <= b.exponent;
  const Number& fine = aIsFiner ? a : b;
  const Number& coarse = aIsFiner ? b : a;
  const int signOfFine = aIsFiner ? a.sign : signOfB;
  const std::size_t shift = static_cast<std::size_t>(coarse.exponent - fine.exponent);
  const std::size_t size = std::max(fine.digits.size(), coarse.digits.size() + shift / 64 + 1) + 1;

  Number result;
  result.digits = ShiftedUp(coarse.digits, shift, size);
  result.exponent = fine.exponent;
  result.sign = aIsFiner ? signOfB : a.sign;
  Word* words = result.digits.data();
  const Word* other = fine.digits.data();
  const std::size_t count = fine.digits.size();
  Word carry = 0;
  if (signOfFine == result.sign) {
    for (std::size_t i = 0; i < count || carry; ++i) {
      const DoubleWord sum = static_cast<DoubleWord>(words[i]) + (i < count ? other[i] : 0) + carry;
      words[i] = static_cast<Word>(sum);
      carry = static_cast<Word>(sum >> 64);
    }
  } else {
    for (std::size_t i = 0; i < size && (i < count || carry); ++i) {
      const DoubleWord difference = static_cast<DoubleWord>(words[i]) - (i < count ? other[i] : 0) - carry;
      words[i] = static_cast<Word>(difference);
      carry = static_cast<Word>(difference >> 64) & 1;
    }
    if (carry) {  // the fine number was the larger one: take the complement
      result.sign = signOfFine;
      for (std::size_t i = 0; i < size; ++i) {
        words[i] = ~words[i] + carry;
        carry = carry && words[i] == 0;
      }
    }
  }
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
    digits.DropTop();
    return;
  }
  const int zeros = std::countr_zero(mantissa);
  digits.data()[0] = mantissa >> zeros;
  exponent = std::max(power, 1) - 1075 + zeros;
  sign = bits >> 63 ? -1 : 1;
}

QORExpSign_t QORExpFloatRingExtension::compare(const QORExpFloatRingExtension& other) const {
  if (sign != other.sign) return sign < other.sign ? QORExpNegative : QORExpPositive;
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
  const bool isNormal = exponent > -1080 && exponent < 900;
  const Word lowBits = quotient & 0x3FF;  // the tie between two doubles lies at 0 or 0x200 of these
  if (isNormal && exponent + 62 > -1022 && (lowBits & 0x1FF) > 8 && (lowBits & 0x1FF) < 0x1F8)
    return Rounded(normalized(true), sign);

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
  Number result;
  result.sign = a.sign * b.sign;
  result.exponent = 0;
  if (result.sign == 0) return result;
  result.exponent = a.exponent + b.exponent;
  const std::size_t countA = a.digits.size(), countB = b.digits.size();
  result.digits = Digits(countA + countB);
  Word* words = result.digits.data();
  const Word *first = a.digits.data(), *second = b.digits.data();
  std::fill(words, words + countB, 0);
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
