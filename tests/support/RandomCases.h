#pragma once

#include <algorithm>
#include <cstdlib>
#include <random>

namespace test {

/// How many random cases a loop runs: `full` in an ordinary build, a twentieth under a sanitizer, and both
/// times the environment's QOR_TEST_SCALE, for a long search by night.
inline int Cases(int full) {
  const char* text = std::getenv("QOR_TEST_SCALE");
  const double scale = text ? std::atof(text) : 1.0;
#ifdef QOR_SANITIZED
  full /= 20;
#endif
  return std::max(1, static_cast<int>(full * scale));
}

/// Compilers evaluate the arguments of a call in different orders: for the same cases everywhere, draw in
/// separate declarations or between braces.
using Random = std::mt19937_64;

inline double Uniform(Random& random, double low, double high) {
  return std::uniform_real_distribution<double>(low, high)(random);
}
inline int UniformInt(Random& random, int low, int high) {
  return std::uniform_int_distribution<int>(low, high)(random);
}

}  // namespace test
