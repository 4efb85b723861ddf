#pragma once

#include "QORMathVector.h"

/// A symmetric matrix of three rows. Rows and columns count from 1.
class QOR_EXPORT QORMath3x3SymMatrix {
 public:
  /// The zero matrix.
  constexpr QORMath3x3SymMatrix() = default;
  constexpr QORMath3x3SymMatrix(double a11, double a12, double a13, double a22, double a23, double a33)
      : _coefs{a11, a12, a13, a22, a23, a33} {}

  constexpr double GetCoef(int row, int column) const { return _coefs[Slot(row, column)]; }
  /// Sets the mirrored coefficient as well.
  constexpr void SetCoef(int row, int column, double value) { _coefs[Slot(row, column)] = value; }

  /// Gives the eigenvalues in ascending order with an orthonormal eigenvector for each, and returns how many
  /// of these are valid. That is 3, also when eigenvalues are equal; it is 0 when a coefficient is not
  /// finite.
  int EigenVectors(double values[3], bool valid[3], QORMathVector vectors[3]) const;

 private:
  static constexpr int Slot(int row, int column) { return row + column - (row == 1 || column == 1 ? 2 : 1); }

  double _coefs[6] = {};  ///< the upper triangle, row by row
};
