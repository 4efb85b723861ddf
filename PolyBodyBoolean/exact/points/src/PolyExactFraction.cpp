/*
 * Computes with exact fractions without reducing them, and avoids growing the numbers where a
 * denominator is 1 or shared. Sums and differences both run through `Combine`; an undetermined
 * operand yields an undetermined result.
 */
#include "PolyExactFraction.h"

#include <cmath>
#include <functional>

namespace Poly::Exact {

namespace {

using Number = QORExpFloatRingExtension;

/// Most denominators are those of input doubles.
bool IsOne(const Number& x) {
  return x.exponent == 0 && x.sign == 1 && x.digits.size() == 1 && x.digits[0] == 1;
}

Number Product(const Number& a, const Number& b) { return IsOne(a) ? b : IsOne(b) ? a : a * b; }

template <class Operation>
Fraction Combine(const Fraction& a, const Fraction& b, const Operation& operation) {
  if (a.GetSign() == -2 || b.GetSign() == -2) return {};
  if (IsOne(a.denominator))
    return {IsOne(b.denominator) ? operation(a.numerator, b.numerator)
                                 : operation(a.numerator * b.denominator, b.numerator),
            b.denominator};
  // With b whole, only its numerator is scaled: 3/4 - 2 becomes (3 - 8)/4.
  if (IsOne(b.denominator)) return {operation(a.numerator, b.numerator * a.denominator), a.denominator};
  if (a.denominator.compare(b.denominator) == QORExpZero)
    return {operation(a.numerator, b.numerator), a.denominator};
  // Operands stay in order because the operation may be a difference: 1/2 - 1/3 gives (3 - 2)/6.
  return {operation(a.numerator * b.denominator, b.numerator * a.denominator), a.denominator * b.denominator};
}

}  // namespace

double Fraction::Estimate() const {
  // The denominator needs its own test, since `GetSign` returns 0 for a zero in either part.
  return GetSign() == -2 || denominator.sign == 0 ? NAN : Number::Quotient(numerator, denominator);
}

Fraction Fraction::operator+(const Fraction& b) const { return Combine(*this, b, std::plus()); }
Fraction Fraction::operator-(const Fraction& b) const { return Combine(*this, b, std::minus()); }

Fraction Fraction::operator*(const Fraction& b) const {
  if (GetSign() == -2 || b.GetSign() == -2) return {};
  return {numerator * b.numerator, Product(denominator, b.denominator)};
}

}  // namespace Poly::Exact
