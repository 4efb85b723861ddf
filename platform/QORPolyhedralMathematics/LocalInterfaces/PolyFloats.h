#pragma once

#include <cstring>

namespace Poly {

/// Numbers that are computed at once. Four floats fit the registers of all machines. Comparisons give a mask,
/// with all bits of a place set or none.
constexpr int NbFloats = 4;
using Floats = float __attribute__((vector_size(NbFloats * sizeof(float))));
using Ints = int __attribute__((vector_size(NbFloats * sizeof(int))));

inline Floats Min(Floats a, Floats b) { return a < b ? a : b; }
inline Floats Max(Floats a, Floats b) { return a > b ? a : b; }

/// Reads four numbers that follow each other, wherever they lie.
inline Floats ReadFloats(const float* first) {
  Floats values;
  std::memcpy(&values, first, sizeof(values));
  return values;
}

}  // namespace Poly
