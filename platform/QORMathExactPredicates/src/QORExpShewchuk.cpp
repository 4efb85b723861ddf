/*
 * Finds the exact sign of 2D and 3D determinants whose entries are coordinate differences. Each
 * one first tries 128-bit integers, with every column scaled by its own power of two, and falls
 * back to the floating-point ring extension when a column does not fit. The scales are positive,
 * so they change the determinant's size but not its sign, and the sign is all that is returned.
 */
#include "QORExpShewchuk.h"

#include <algorithm>
#include <bit>
#include <cstdint>

#include "QORExpFloatRingExtension.h"

namespace {

using Number = QORExpFloatRingExtension;
__extension__ using Wide = __int128;
using UnsignedWide = unsigned __int128;

/// One column of the determinant: differences first[i] - second[i], as integers times a common power of two.
/// False when the coordinates are spread too far for that.
template <int N>
bool IntegerColumn(const double* const (&first)[N], const double* const (&second)[N], int axis,
                   std::int64_t (&column)[N]) {
  double largest = 0;
  for (int i = 0; i < N; ++i)
    largest = std::max({largest, std::fabs(first[i][axis]), std::fabs(second[i][axis])});
  // The exponent bits give the power of two at or below the largest magnitude, and the shift lifts
  // that to 2^59. Scaled coordinates thus stay below 2^60 and their differences below 2^61. For a
  // largest value of 1.0 the power is 0 and the shift 59.
  const int power = static_cast<int>(std::bit_cast<std::uint64_t>(largest) >> 52) - 1023;
  const int shift = 59 - power;
  // An all-zero column has exponent bits 0, hence shift 1082, and lands here too; it is a valid
  // column of zeros, not a failure.
  if (shift > 1000 || shift < -1000) return largest == 0 && (std::fill(column, column + N, 0), true);
  const double scale = std::bit_cast<double>(static_cast<std::uint64_t>(shift + 1023) << 52);
  const auto toInteger = [scale](double value, std::int64_t& integer) {
    const double scaled = value * scale;
    integer = static_cast<std::int64_t>(scaled);
    // Refuses a value that leaves a fraction, or one that underflows to zero. With shift 59, 2^-59
    // becomes 1 but 2^-60 becomes 0.5 and fails.
    return static_cast<double>(integer) == scaled && (scaled != 0 || value == 0);
  };
  for (int i = 0; i < N; ++i) {
    std::int64_t a, b;
    if (!toInteger(first[i][axis], a) || !toInteger(second[i][axis], b)) return false;
    column[i] = a - b;
  }
  return true;
}

double SignOf(Wide value) { return value > 0 ? 1.0 : value < 0 ? -1.0 : 0.0; }

Number Difference(const double* a, const double* b, int axis) { return Number(a[axis]) - Number(b[axis]); }

bool AreEqual(const double* a, const double* b) { return a[0] == b[0] && a[1] == b[1] && a[2] == b[2]; }

}  // namespace

double QORExpShewchuk::Orient2DExactly(const double* a, const double* b, const double* c, const double* d) {
  const double* const first[2] = {a, b};
  const double* const second[2] = {c, d};
  std::int64_t x[2], y[2];
  // Products stay below 2^122 and their difference below 2^123, so 128 bits cannot overflow.
  if (IntegerColumn(first, second, 0, x) && IntegerColumn(first, second, 1, y))
    return SignOf(static_cast<Wide>(x[0]) * y[1] - static_cast<Wide>(y[0]) * x[1]);
  return (Difference(a, c, 0) * Difference(b, d, 1) - Difference(a, c, 1) * Difference(b, d, 0)).sign;
}

double QORExpShewchuk::Orient3DExactly(const double* a, const double* b, const double* c, const double* d,
                                       const double* e, const double* f) {
  // Neighbours share corners: a zero row or two equal rows need no arithmetic.
  if (AreEqual(a, d) || AreEqual(b, e) || AreEqual(c, f)) return 0.0;
  if ((AreEqual(a, b) && AreEqual(d, e)) || (AreEqual(b, c) && AreEqual(e, f)) ||
      (AreEqual(c, a) && AreEqual(f, d)))
    return 0.0;
  // So do points in a plane across an axis.
  for (int axis = 0; axis < 3; ++axis)
    if (a[axis] == d[axis] && b[axis] == e[axis] && c[axis] == f[axis]) return 0.0;

  const double* const first[3] = {a, b, c};
  const double* const second[3] = {d, e, f};
  std::int64_t x[3], y[3], z[3];
  if (IntegerColumn(first, second, 0, x) && IntegerColumn(first, second, 1, y) &&
      IntegerColumn(first, second, 2, z)) {
    // Differences have 61 bits, minors 123; the last products are summed as high and low halves.
    Wide high = 0, low = 0;
    for (int i = 0; i < 3; ++i) {
      const int j = (i + 1) % 3, k = (i + 2) % 3;
      const Wide minor = static_cast<Wide>(x[j]) * y[k] - static_cast<Wide>(x[k]) * y[j];
      // A minor times z can need 184 bits, so the minor is split into a signed high half and an
      // unsigned low half: -1 becomes -1 and 2^64 - 1. Three low products stay below 2^127.
      high += static_cast<Wide>(z[i]) * static_cast<std::int64_t>(minor >> 64);
      low += static_cast<Wide>(z[i]) * static_cast<std::uint64_t>(minor);
    }
    // Carries the overflow of the low sum upwards, rounding down, so the 64 bits left over count
    // as non-negative. A total of -1 ends as high -1, which decides the sign; only a zero high
    // half leaves it to the low bits.
    high += low >> 64;
    return high != 0 ? SignOf(high) : static_cast<std::uint64_t>(low) != 0 ? 1.0 : 0.0;
  }

  Number determinant(0.0);
  for (int i = 0; i < 3; ++i) {
    const int j = (i + 1) % 3, k = (i + 2) % 3;
    // Cyclic indices give every cofactor along the z column a plus sign, in the same order as the
    // integer path.
    determinant = determinant + Difference(first[i], second[i], 2) *
                                    (Difference(first[j], second[j], 0) * Difference(first[k], second[k], 1) -
                                     Difference(first[k], second[k], 0) * Difference(first[j], second[j], 1));
  }
  return determinant.sign;
}
