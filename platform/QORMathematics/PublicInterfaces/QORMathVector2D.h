#pragma once

#include <cmath>

#include "QORExport.h"

/// A direction in the plane.
class QOR_EXPORT QORMathVector2D {
 public:
  double x = 0, y = 0;

  constexpr QORMathVector2D() = default;
  constexpr QORMathVector2D(double x_, double y_) : x(x_), y(y_) {}

  // From the whole object: an index on the address of x lets the compiler assume that it is x which is read.
  const double* data() const { return reinterpret_cast<const double*>(this); }
  double& operator[](int axis) { return reinterpret_cast<double*>(this)[axis]; }
  double operator[](int axis) const { return data()[axis]; }
  constexpr bool operator==(const QORMathVector2D&) const = default;
  constexpr QORMathVector2D operator+(const QORMathVector2D& v) const { return {x + v.x, y + v.y}; }
  constexpr QORMathVector2D operator-(const QORMathVector2D& v) const { return {x - v.x, y - v.y}; }
  constexpr QORMathVector2D operator*(double factor) const { return {x * factor, y * factor}; }
  constexpr double operator*(const QORMathVector2D& v) const { return x * v.x + y * v.y; }  ///< dot product
  constexpr double operator^(const QORMathVector2D& v) const { return x * v.y - y * v.x; }  ///< cross product
  constexpr double SquareNorm() const { return *this * *this; }
  double Norm() const { return std::sqrt(SquareNorm()); }
  /// Angle between the two directions, 0 to pi.
  double GetAngleTo(const QORMathVector2D& v) const { return std::atan2(std::abs(*this ^ v), *this * v); }
};
