#pragma once

#include "QORMath3x3Matrix.h"
#include "QORMathAxis.h"
#include "QORMathLine.h"
#include "QORMathPlane.h"
#include "QORResult.h"

/// An affine map of space: a matrix, then a translation. `a * b` applies b first.
class QOR_EXPORT QORMathTransformation {
 public:
  /// The identity.
  constexpr QORMathTransformation() = default;
  constexpr QORMathTransformation(const QORMath3x3Matrix& matrix, const QORMathVector& translation)
      : _matrix(matrix), _vector(translation) {}
  constexpr explicit QORMathTransformation(const QORMathVector& translation) : _vector(translation) {}
  /// Rotation about a line by an angle in radians, right-handed.
  QORMathTransformation(double angle, const QORMathLine& line);
  /// From the twelve values of `GetCoefficients`.
  static QORMathTransformation FromCoefficients(const double (&coefficients)[12]);
  static QORMathTransformation Scaling(double factor, const QORMathPoint& fixed = {});
  static QORMathTransformation Mirror(const QORMathPlane& plane);

  /// Carries the standard frame onto the given one.
  void SetFromOIJKToAxis(const QORMathAxis& axis);
  /// Carries the given frame onto the standard one; a frame without volume is refused.
  HRESULT SetFromAxisToOIJK(const QORMathAxis& axis);

  constexpr const QORMath3x3Matrix& GetMatrix() const { return _matrix; }
  constexpr const QORMathVector& GetVector() const { return _vector; }
  /// The matrix row by row, then the translation.
  void GetCoefficients(double (&coefficients)[12]) const;

  constexpr QORMathPoint operator*(const QORMathPoint& p) const {
    const QORMathVector moved = _matrix * p.ToVector() + _vector;
    return {moved.x, moved.y, moved.z};
  }
  /// The matrix alone; lengths change with it.
  constexpr QORMathVector operator*(const QORMathVector& v) const { return _matrix * v; }
  constexpr QORMathTransformation operator*(const QORMathTransformation& first) const {
    return {_matrix * first._matrix, _matrix * first._vector + _vector};
  }
  /// Coefficient by coefficient; NaN differs from everything.
  constexpr bool operator==(const QORMathTransformation&) const = default;

  /// Fails when the map flattens space, and leaves the result as it was.
  HRESULT ComputeInverse(QORMathTransformation& inverse) const;

  /// Moves no point of the model space by more than the default length epsilon, about.
  bool IsIdentity() const;
  /// The matrix is the identity within the default numeric epsilon.
  bool IsTranslation() const;
  /// Keeps all lengths, within rounding.
  bool IsIsometry() const;
  /// No length grows by more than this factor. Some length does, unless the map shears.
  double GetLargestStretch() const;
  /// Turns solids inside out.
  constexpr bool IsReflection() const { return _matrix.Determinant() < 0.0; }

 private:
  QORMath3x3Matrix _matrix;
  QORMathVector _vector;
};
