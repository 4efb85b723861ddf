#pragma once

#include <cmath>

#include "QORExport.h"

/// Signs of small determinants of point differences: exact for any finite doubles, in any rounding mode, on
/// any thread. The answers are -1, 0 and +1.
///
/// Almost every sign is decided right here by the determinant in doubles and a bound on its error; what is
/// left goes to exact integers.
class QOR_EXPORT QORExpShewchuk {
 public:
  /// Sign of the determinant with rows a - c, b - d. With c == d it is positive when a, b, c turn
  /// counter-clockwise.
  static double orient2d(const double* a, const double* b, const double* c, const double* d) {
    const double ax = a[0] - c[0], ay = a[1] - c[1], bx = b[0] - d[0], by = b[1] - d[1];
    const double left = ax * by, right = ay * bx;
    const double determinant = left - right;
    // Three roundings of at most 2^-52 each, in any mode; the last term covers underflow.
    const double error = 7e-16 * (std::fabs(left) + std::fabs(right)) + 1e-300;
    const double size = (std::fabs(ax) + std::fabs(ay)) + (std::fabs(bx) + std::fabs(by));
    if (std::fabs(determinant) > error && size < Large) return determinant > 0 ? 1.0 : -1.0;
    return Orient2DExactly(a, b, c, d);
  }

  /// Sign of the determinant with rows a - d, b - e, c - f. With d == e == f it is positive when d lies on
  /// the side from which a, b, c turn clockwise, that is against the normal (b-a)x(c-a).
  static double orient3d(const double* a, const double* b, const double* c, const double* d, const double* e,
                         const double* f) {
    const double ax = a[0] - d[0], ay = a[1] - d[1], az = a[2] - d[2];
    const double bx = b[0] - e[0], by = b[1] - e[1], bz = b[2] - e[2];
    const double cx = c[0] - f[0], cy = c[1] - f[1], cz = c[2] - f[2];
    const double bxcy = bx * cy, cxby = cx * by;
    const double cxay = cx * ay, axcy = ax * cy;
    const double axby = ax * by, bxay = bx * ay;
    const double determinant = az * (bxcy - cxby) + bz * (cxay - axcy) + cz * (axby - bxay);
    const double sizeA = std::fabs(az), sizeB = std::fabs(bz), sizeC = std::fabs(cz);
    const double minorA = std::fabs(bxcy) + std::fabs(cxby);
    const double minorB = std::fabs(cxay) + std::fabs(axcy);
    const double minorC = std::fabs(axby) + std::fabs(bxay);
    const double permanent = minorA * sizeA + minorB * sizeB + minorC * sizeC;
    const double heights = sizeA + sizeB + sizeC;
    // Seven roundings of at most 2^-52 each; the last term covers underflow.
    const double error = 1.8e-15 * permanent + 1e-300 * (1.0 + heights);
    const double size = (std::fabs(ax) + std::fabs(ay)) + (std::fabs(bx) + std::fabs(by)) +
                        (std::fabs(cx) + std::fabs(cy)) + heights;
    if (std::fabs(determinant) > error && size < Large) return determinant > 0 ? 1.0 : -1.0;
    return Orient3DExactly(a, b, c, d, e, f);
  }

 private:
  /// Below this no difference and no product of three overflows. Modes that round towards zero would turn
  /// that into the largest double, which looks like any other number.
  static constexpr double Large = 1e100;

  static double Orient2DExactly(const double* a, const double* b, const double* c, const double* d);
  static double Orient3DExactly(const double* a, const double* b, const double* c, const double* d,
                                const double* e, const double* f);
};
