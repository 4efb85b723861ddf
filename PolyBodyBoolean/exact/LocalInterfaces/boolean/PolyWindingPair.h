#pragma once

namespace Poly {

/// One whole number for each of the two operands: how often a region lies inside them, or how often a
/// triangle belongs to their surfaces.
struct WindingPair {
  int first = 0, second = 0;

  constexpr bool operator==(const WindingPair&) const = default;
  constexpr WindingPair operator+(WindingPair w) const { return {first + w.first, second + w.second}; }
  constexpr WindingPair operator-(WindingPair w) const { return {first - w.first, second - w.second}; }
  constexpr WindingPair operator*(int factor) const { return {first * factor, second * factor}; }
  constexpr WindingPair& operator+=(WindingPair w) { return *this = *this + w; }
};

}  // namespace Poly
