/*
 * Finds the eigenvalues, in increasing order, and orthonormal eigenvectors of a symmetric matrix
 * with Eigen's self-adjoint solver.
 */
#include "QORMath3x3SymMatrix.h"

#include <Eigen/Eigenvalues>

int QORMath3x3SymMatrix::EigenVectors(double values[3], bool valid[3], QORMathVector vectors[3]) const {
  Eigen::Matrix3d matrix;
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column) matrix(row, column) = GetCoef(row + 1, column + 1);
  // NaN or infinity must not reach the solver. Zeros are solved instead, so the outputs are filled
  // but marked invalid.
  const bool finite = matrix.allFinite();
  if (!finite) matrix.setZero();

  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix3d> solver(matrix);
  for (int i = 0; i < 3; ++i) {
    const auto vector = solver.eigenvectors().col(i);
    values[i] = solver.eigenvalues()(i);
    vectors[i] = {vector(0), vector(1), vector(2)};
    valid[i] = finite;
  }
  return finite ? 3 : 0;
}
