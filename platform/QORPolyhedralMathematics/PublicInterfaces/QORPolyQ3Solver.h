#pragma once

#include <array>

#include "QORMathPoint.h"

/// A quadric in space, Q(x) = x'Ax + 2b'x + c: as a rule the sum of the squared distances to some planes.
struct QORPolyQ3Solver {
  /// Axx, Axy, Ayy, Axz, Ayz, Azz, bx, by, bz, c: the order of a position block of QORPolyQMSolver. Quadrics
  /// are added coefficient by coefficient.
  std::array<double, 10> coefficients{};

  /// Returns Q(p). Rounding can leave it slightly below 0.
  double Multiply(const QORMathPoint& p) const {
    const auto& [xx, xy, yy, xz, yz, zz, x, y, z, c] = coefficients;
    return p.x * (xx * p.x + 2 * (xy * p.y + xz * p.z + x)) + p.y * (yy * p.y + 2 * (yz * p.z + y)) +
           p.z * (zz * p.z + 2 * z) + c;
  }
};
