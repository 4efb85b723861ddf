#pragma once

#include <cmath>

#include "QORExport.h"
#include "QORMathVector2D.h"

/// A position in the plane.
class QOR_EXPORT QORMathPoint2D {
 public:
  double x = 0, y = 0;

  constexpr QORMathPoint2D() = default;
  constexpr QORMathPoint2D(double x_, double y_) : x(x_), y(y_) {}

  // From the whole object: an index on the address of x lets the compiler assume that it is x which is read.
  const double* data() const { return reinterpret_cast<const double*>(this); }
  double& operator[](int axis) { return reinterpret_cast<double*>(this)[axis]; }
  double operator[](int axis) const { return data()[axis]; }
  constexpr bool operator==(const QORMathPoint2D&) const = default;
  constexpr QORMathVector2D operator-(const QORMathPoint2D& p) const { return {x - p.x, y - p.y}; }
  constexpr QORMathPoint2D operator+(const QORMathVector2D& v) const { return {x + v.x, y + v.y}; }
  constexpr double SquareDistanceTo(const QORMathPoint2D& p) const { return (*this - p).SquareNorm(); }
  double DistanceTo(const QORMathPoint2D& p) const { return (*this - p).Norm(); }
};
