#pragma once

#include <cstdint>

/// Random numbers that are the same for a seed on every machine. One thread at a time.
class QORPolyUniformRandomGenerator {
 public:
  /// Tells apart what a generator is for; the numbers are the same for all of them.
  using Type = int;

  explicit QORPolyUniformRandomGenerator(std::uint32_t seed = 17, Type type = 4) { Reset(seed, type); }
  void Reset(std::uint32_t seed, Type type) { _seed = _state = seed, _type = type; }

  std::uint32_t GetSeed() const { return _seed; }
  Type GetType() const { return _type; }

  /// At least 0, below 2^31.
  int Rand() { return static_cast<int>(Next() >> 1); }
  /// At least 0, below 1.
  double DoubleRand() { return Next() / 4294967296.0; }

 private:
  // Evenly spaced states, well stirred: the 32 bits of the state are all there is to remember.
  std::uint32_t Next() {
    std::uint32_t x = _state += 0x9e3779b9u;
    x = (x ^ (x >> 16)) * 0x7feb352du;
    x = (x ^ (x >> 15)) * 0x846ca68bu;
    return x ^ (x >> 16);
  }

  std::uint32_t _seed, _state;
  Type _type;
};
