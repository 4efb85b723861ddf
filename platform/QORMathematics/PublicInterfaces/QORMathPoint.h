#pragma once

#include <iosfwd>

#include "QORMathVector.h"

/// A position in space, in three doubles that lie side by side. Equal means equal in every coordinate.
class QOR_EXPORT QORMathPoint {
 public:
  double x = 0, y = 0, z = 0;

  constexpr QORMathPoint() = default;
  constexpr QORMathPoint(double x_, double y_, double z_) : x(x_), y(y_), z(z_) {}

  // From the whole object: an index on the address of x lets the compiler assume that it is x which is read.
  const double* data() const { return reinterpret_cast<const double*>(this); }
  double& operator[](int axis) { return reinterpret_cast<double*>(this)[axis]; }
  double operator[](int axis) const { return data()[axis]; }

  constexpr bool operator==(const QORMathPoint&) const = default;
  constexpr QORMathVector operator-(const QORMathPoint& p) const { return {x - p.x, y - p.y, z - p.z}; }
  constexpr QORMathPoint operator+(const QORMathVector& v) const { return {x + v.x, y + v.y, z + v.z}; }
  constexpr QORMathPoint operator-(const QORMathVector& v) const { return {x - v.x, y - v.y, z - v.z}; }
  constexpr QORMathPoint& operator+=(const QORMathVector& v) { return *this = *this + v; }
  constexpr QORMathPoint& operator-=(const QORMathVector& v) { return *this = *this - v; }
  /// For weighted sums of points.
  constexpr QORMathPoint operator+(const QORMathPoint& p) const { return {x + p.x, y + p.y, z + p.z}; }
  constexpr QORMathPoint operator*(double weight) const { return {x * weight, y * weight, z * weight}; }

  double DistanceTo(const QORMathPoint& p) const { return (*this - p).Norm(); }
  constexpr double SquareDistanceTo(const QORMathPoint& p) const { return (*this - p).SquareNorm(); }
  constexpr double SquareDistanceToOrigin() const { return x * x + y * y + z * z; }
  /// From the origin to the point.
  constexpr QORMathVector ToVector() const { return {x, y, z}; }
  bool IsFinite() const { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }
};

constexpr QORMathPoint operator*(double weight, const QORMathPoint& p) { return p * weight; }

/// "(x, y, z)", with all digits.
QOR_EXPORT std::ostream& operator<<(std::ostream&, const QORMathPoint&);
