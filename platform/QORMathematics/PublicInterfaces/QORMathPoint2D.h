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

  double& operator[](int axis) { return (&x)[axis]; }
  double operator[](int axis) const { return (&x)[axis]; }
  constexpr bool operator==(const QORMathPoint2D&) const = default;
  constexpr QORMathVector2D operator-(const QORMathPoint2D& p) const { return {x - p.x, y - p.y}; }
  constexpr QORMathPoint2D operator+(const QORMathVector2D& v) const { return {x + v.x, y + v.y}; }
  constexpr double SquareDistanceTo(const QORMathPoint2D& p) const { return (*this - p).SquareNorm(); }
  double DistanceTo(const QORMathPoint2D& p) const { return (*this - p).Norm(); }
};
