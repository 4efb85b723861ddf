/*
 * Builds, inverts and classifies maps that multiply a point by a matrix and then add a vector.
 * Rotation, scaling and mirroring supply a matrix and leave the vector to AboutPoint, while the
 * axis setters take both from a frame. The tests for identity, translation and isometry compare
 * matrices with the identity within the default tolerances.
 */
#include "QORMathTransformation.h"

#include <algorithm>

#include "QORTolerance.h"

namespace {

bool IsNearIdentity(const QORMath3x3Matrix& matrix, double tolerance) {
  const QORMath3x3Matrix identity;
  return std::equal(matrix.data(), matrix.data() + 9, identity.data(),
                    [=](double a, double b) { return std::abs(a - b) <= tolerance; });
}

/// The map of this matrix that leaves one point where it is.
QORMathTransformation AboutPoint(const QORMath3x3Matrix& matrix, const QORMathPoint& fixed) {
  // Scaling by 3 about (1, 0, 0) gives the vector (1 - 3, 0, 0) = (-2, 0, 0), and the point goes
  // to 3 - 2 = 1 again.
  return {matrix, fixed.ToVector() - matrix * fixed.ToVector()};
}

}  // namespace

QORMathTransformation::QORMathTransformation(double angle, const QORMathLine& line)
    : QORMathTransformation(AboutPoint(QORMath3x3Matrix(angle, line.GetDirection()), line.GetOrigin())) {}

QORMathTransformation QORMathTransformation::FromCoefficients(const double (&c)[12]) {
  return {{c[0], c[1], c[2], c[3], c[4], c[5], c[6], c[7], c[8]}, {c[9], c[10], c[11]}};
}

QORMathTransformation QORMathTransformation::Scaling(double factor, const QORMathPoint& fixed) {
  return AboutPoint({factor, 0, 0, 0, factor, 0, 0, 0, factor}, fixed);
}

QORMathTransformation QORMathTransformation::Mirror(const QORMathPlane& plane) {
  const QORMathVector n = plane.GetNormal();
  // Takes away twice the part along n, which must have length 1: for n = (0, 0, 1) the third axis
  // turns into (0, 0, -1) and the others stay.
  const auto column = [&](const QORMathVector& axis) { return axis - n * (2.0 * (axis * n)); };
  return AboutPoint({column({1, 0, 0}), column({0, 1, 0}), column({0, 0, 1})}, plane.GetOrigin());
}

void QORMathTransformation::SetFromOIJKToAxis(const QORMathAxis& axis) {
  _matrix = {axis.GetFirstDirection(), axis.GetSecondDirection(), axis.GetThirdDirection()};
  _vector = axis.GetOrigin().ToVector();
}

HRESULT QORMathTransformation::SetFromAxisToOIJK(const QORMathAxis& axis) {
  QORMathTransformation forward;
  forward.SetFromOIJKToAxis(axis);
  // A failure leaves this transformation unchanged, because ComputeInverse assigns its result
  // last.
  return forward.ComputeInverse(*this);
}

void QORMathTransformation::GetCoefficients(double (&coefficients)[12]) const {
  std::copy_n(_matrix.data(), 9, coefficients);
  std::copy_n(_vector.data(), 3, coefficients + 9);
}

HRESULT QORMathTransformation::ComputeInverse(QORMathTransformation& inverse) const {
  const QORMathVector a = _matrix.GetColumn(1), b = _matrix.GetColumn(2), c = _matrix.GetColumn(3);
  const double determinant = (a ^ b) * c;
  const double largest = a.Norm() * b.Norm() * c.Norm();  // of all determinants with such columns
  // The limit is relative, so small scales pass: a factor of 1e-5 gives 1e-15 for both numbers.
  // The negated comparison also refuses a zero column and NaN.
  if (!(std::abs(determinant) > 1e-14 * largest) || !std::isfinite(determinant)) return E_FAIL;
  // Each row is perpendicular to two columns and gives 1 with the third.
  const QORMathVector rows[3] = {(b ^ c) / determinant, (c ^ a) / determinant, (a ^ b) / determinant};
  const QORMath3x3Matrix matrix(rows[0].x, rows[0].y, rows[0].z, rows[1].x, rows[1].y, rows[1].z, rows[2].x,
                                rows[2].y, rows[2].z);
  // Both parts are computed before the assignment, so the result may be this object itself.
  inverse = {matrix, -(matrix * _vector)};
  return S_OK;
}

bool QORMathTransformation::IsIdentity() const {
  return IsTranslation() && _vector.Norm() <= QORGetDefaultTolerance().GetLengthEpsilon();
}

bool QORMathTransformation::IsTranslation() const {
  return IsNearIdentity(_matrix, QORGetDefaultTolerance().GetNumericEpsilon());
}

bool QORMathTransformation::IsIsometry() const {
  // The product with the transposed matrix holds the products of its rows.
  QORMath3x3Matrix product;
  for (int i = 1; i <= 3; ++i)
    for (int j = 1; j <= 3; ++j) product.SetCoef(i, j, _matrix.GetRow(i) * _matrix.GetRow(j));
  // Mirrors pass too, since the sign of the determinant is not looked at.
  return IsNearIdentity(product, QORGetDefaultTolerance().GetRelativeFactor());
}

double QORMathTransformation::GetLargestStretch() const {
  // The stretches are the roots of the eigenvalues of the products of the columns, and of those of the rows.
  // None of these exceeds the largest sum of a line of products.
  double ofColumns = 0, ofRows = 0;
  for (int i = 1; i <= 3; ++i) {
    double columns = 0, rows = 0;
    for (int j = 1; j <= 3; ++j) {
      columns += std::abs(_matrix.GetColumn(i) * _matrix.GetColumn(j));
      rows += std::abs(_matrix.GetRow(i) * _matrix.GetRow(j));
    }
    ofColumns = std::max(ofColumns, columns), ofRows = std::max(ofRows, rows);
  }
  // Both sums are upper bounds, so the smaller one is too. Scaling by 3 gives 9 for both, and the
  // root is 3.
  return std::sqrt(std::min(ofColumns, ofRows));
}
