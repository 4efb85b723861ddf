#pragma once

#include <bit>
#include <compare>
#include <cstdint>

namespace Poly::MeshArrangement {

/// The line that carries a bar in the plane of a triangle: that of an input edge, or the one in which another
/// triangle's plane meets the plane. All triangles around an edge name it alike.
struct BarSupport {
  int a = -1, b = -1;  ///< the ends of the edge, a < b; or the other triangle, and b = -1; both -1: no line

  static BarSupport OfEdge(int a, int b) { return a < b ? BarSupport{a, b} : BarSupport{b, a}; }
  static BarSupport OfTriangle(int triangle) { return {triangle, -1}; }
  bool IsEdge() const { return b >= 0; }
  auto operator<=>(const BarSupport&) const = default;

  /// As the word of a bar.
  std::uint64_t ToWord() const { return std::bit_cast<std::uint64_t>(*this); }
  static BarSupport FromWord(std::uint64_t word) { return std::bit_cast<BarSupport>(word); }
};

}  // namespace Poly::MeshArrangement
