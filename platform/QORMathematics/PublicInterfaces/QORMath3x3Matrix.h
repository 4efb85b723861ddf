#pragma once

#include "QORMathVector.h"

/// Nine coefficients, row by row. Rows and columns count from 1: GetCoef(1, 3) is a13.
class QOR_EXPORT QORMath3x3Matrix {
 public:
  /// The identity.
  constexpr QORMath3x3Matrix() = default;
  constexpr QORMath3x3Matrix(double a11, double a12, double a13, double a21, double a22, double a23,
                             double a31, double a32, double a33)
      : _coefs{a11, a12, a13, a21, a22, a23, a31, a32, a33} {}
  /// The vectors become the columns: the matrix carries the standard directions onto them.
  constexpr QORMath3x3Matrix(const QORMathVector& first, const QORMathVector& second,
                             const QORMathVector& third)
      : QORMath3x3Matrix(first.x, second.x, third.x, first.y, second.y, third.y, first.z, second.z, third.z) {
  }
  /// Rotation by an angle in radians about a direction of any length, right-handed.
  QORMath3x3Matrix(double angle, const QORMathVector& direction);

  constexpr double GetCoef(int row, int column) const { return _coefs[3 * row + column - 4]; }
  constexpr void SetCoef(int row, int column, double value) { _coefs[3 * row + column - 4] = value; }
  constexpr const double* data() const { return _coefs; }

  constexpr bool operator==(const QORMath3x3Matrix&) const = default;
  constexpr QORMathVector operator*(const QORMathVector& v) const {
    const double* a = _coefs;
    return {a[0] * v.x + a[1] * v.y + a[2] * v.z, a[3] * v.x + a[4] * v.y + a[5] * v.z,
            a[6] * v.x + a[7] * v.y + a[8] * v.z};
  }
  constexpr QORMath3x3Matrix operator*(const QORMath3x3Matrix& b) const {
    return {*this * b.GetColumn(1), *this * b.GetColumn(2), *this * b.GetColumn(3)};
  }
  constexpr QORMathVector GetColumn(int column) const {
    return {_coefs[column - 1], _coefs[column + 2], _coefs[column + 5]};
  }
  constexpr QORMathVector GetRow(int row) const {
    return {_coefs[3 * row - 3], _coefs[3 * row - 2], _coefs[3 * row - 1]};
  }
  constexpr double Determinant() const { return (GetColumn(1) ^ GetColumn(2)) * GetColumn(3); }

 private:
  double _coefs[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
};
