#pragma once

#include <bit>
#include <compare>
#include <cstdint>

#include "QORAssert.h"

namespace Poly {

/// A vertex, an edge or a triangle of a mesh in 32 bits: an index from 1 in bits 0 to 28 (0: no element), a
/// kind in bits 29 and 30, and the vertex flag in bit 31.
///
/// Without the flag the index is that of a triangle, and the kind is 3 for its inside or k for its edge from
/// corner k to the next. With the flag it is corner `kind` of that triangle or, where the one who hands it
/// out says so, the vertex of that index.
struct MeshElement32 {
  static constexpr int MaxIndex = (1 << 29) - 1;  ///< larger meshes have to be refused

  std::uint32_t bits = 0;

  static constexpr MeshElement32 Triangle(int triangle) { return Make(triangle, 3); }
  static constexpr MeshElement32 Edge(int triangle, int k) { return Make(triangle, k); }
  static constexpr MeshElement32 Corner(int triangle, int k) { return Make(triangle, 4 + k); }
  static constexpr MeshElement32 Vertex(int vertex) { return Make(vertex, 4); }

  constexpr int GetIndex() const { return bits & MaxIndex; }
  constexpr int GetKind() const { return bits >> 29 & 3; }
  constexpr bool IsVertex() const { return bits >> 31; }
  constexpr bool IsEdge() const { return bits >> 29 < 3; }
  constexpr bool IsTriangle() const { return bits >> 29 == 3; }

  /// -1, 0 or +1: by index, so that the elements of one triangle stand together; then edges, inside, corners.
  static constexpr int Compare(MeshElement32 a, MeshElement32 b) { return (a > b) - (a < b); }
  constexpr std::strong_ordering operator<=>(const MeshElement32& b) const {
    return std::rotl(bits, 3) <=> std::rotl(b.bits, 3);
  }
  constexpr bool operator==(const MeshElement32&) const = default;

 private:
  static constexpr MeshElement32 Make(int index, std::uint32_t top) {
    QOR_ASSERT(index >= 0 && index <= MaxIndex);
    return {top << 29 | index};
  }
};

}  // namespace Poly
