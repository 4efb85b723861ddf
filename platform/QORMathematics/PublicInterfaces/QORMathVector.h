#pragma once

#include <cmath>

#include "QORExport.h"

/// A direction with a length, in three doubles that lie side by side.
class QOR_EXPORT QORMathVector {
 public:
  double x = 0, y = 0, z = 0;

  constexpr QORMathVector() = default;
  constexpr QORMathVector(double x_, double y_, double z_) : x(x_), y(y_), z(z_) {}

  // From the whole object: an index on the address of x lets the compiler assume that it is x which is read.
  const double* data() const { return reinterpret_cast<const double*>(this); }
  double& operator[](int axis) { return reinterpret_cast<double*>(this)[axis]; }
  double operator[](int axis) const { return data()[axis]; }

  constexpr bool operator==(const QORMathVector&) const = default;
  constexpr QORMathVector operator-() const { return {-x, -y, -z}; }
  constexpr QORMathVector operator+(const QORMathVector& v) const { return {x + v.x, y + v.y, z + v.z}; }
  constexpr QORMathVector operator-(const QORMathVector& v) const { return {x - v.x, y - v.y, z - v.z}; }
  constexpr QORMathVector operator*(double factor) const { return {x * factor, y * factor, z * factor}; }
  constexpr QORMathVector operator/(double divisor) const { return {x / divisor, y / divisor, z / divisor}; }
  constexpr QORMathVector& operator+=(const QORMathVector& v) { return *this = *this + v; }
  constexpr QORMathVector& operator-=(const QORMathVector& v) { return *this = *this - v; }
  constexpr QORMathVector& operator*=(double factor) { return *this = *this * factor; }
  constexpr QORMathVector& operator/=(double divisor) { return *this = *this / divisor; }

  /// Dot product.
  constexpr double operator*(const QORMathVector& v) const { return x * v.x + y * v.y + z * v.z; }
  /// Cross product, right-handed.
  constexpr QORMathVector operator^(const QORMathVector& v) const {
    return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
  }

  constexpr double SquareNorm() const { return *this * *this; }
  double Norm() const { return std::sqrt(SquareNorm()); }
  /// Makes the length 1, however long it was; the zero vector stays zero.
  void Normalize() {
    const double square = SquareNorm();
    if (square > 1e-250 && square < 1e250) {
      if (square != 1.0) *this /= std::sqrt(square);
    } else {
      NormalizeExtreme();
    }
  }
  QORMathVector Normalized() const {
    QORMathVector unit = *this;
    unit.Normalize();
    return unit;
  }

  /// Angle between the two directions, 0 to pi.
  double GetAngleTo(const QORMathVector& other) const {
    return std::atan2((*this ^ other).Norm(), *this * other);
  }
  /// Angle from this direction to the other, 0 to below 2 pi, counter-clockwise seen from the tip of `axis`.
  double GetAngleTo(const QORMathVector& other, const QORMathVector& axis) const;

 private:
  /// For lengths whose square is no longer precise.
  void NormalizeExtreme();
};

constexpr QORMathVector operator*(double factor, const QORMathVector& v) { return v * factor; }
