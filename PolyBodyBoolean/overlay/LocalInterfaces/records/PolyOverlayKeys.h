#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>

#include "PolyOverlayForward.h"
#include "QORComparator.h"

// Keys name tips, bars and triangles whether or not they have a record. They are ordered by cell id first.
// The key of all zeros names nothing.
//
// A tip or a bar has one key: the one through the cell that owns it (the vertex cell, else the edge cell,
// else the face cell). The constructors take cell and numbers as they are given and do not look for the
// owner.

namespace PolyOverlay {

/// A mesh vertex: a cell, and the number of the vertex in that cell's mesh or curve (0 in a vertex cell).
struct Tip {
  unsigned cellId = 0;
  int vertex = 0;

  constexpr Tip() = default;
  constexpr Tip(unsigned cellId_, int vertex_) : cellId(cellId_), vertex(vertex_) {}
  /// A null cell gives the id 0.
  Tip(const QORPolyOverlayCell* cell, int vertex);
  /// A null record gives the null key. Implicit tips have no key of their own: their number is 0.
  explicit Tip(const QORPolyOverlayTip* tip);

  constexpr bool IsNull() const { return cellId == 0 && vertex == 0; }
  constexpr auto operator<=>(const Tip&) const = default;
};

/// A mesh triangle: a face cell, and the number of the triangle in its mesh.
struct Triangle {
  unsigned cellId = 0;
  int triangle = 0;

  constexpr Triangle() = default;
  constexpr Triangle(unsigned cellId_, int triangle_) : cellId(cellId_), triangle(triangle_) {}
  /// A null cell gives the id 0.
  Triangle(const QORPolyOverlayCell* face, int triangle);
  /// A null record gives the null key.
  explicit Triangle(const QORPolyOverlayTriangle* triangle);

  constexpr bool IsNull() const { return cellId == 0 && triangle == 0; }
  constexpr auto operator<=>(const Triangle&) const = default;
};

/// A mesh edge: a face or edge cell, and two vertex numbers there. All constructors put the smaller one
/// first.
struct Bar {
  unsigned cellId = 0;
  int vertex[2] = {0, 0};

  constexpr Bar() = default;
  constexpr Bar(unsigned cellId_, int a, int b) : cellId(cellId_), vertex{std::min(a, b), std::max(a, b)} {}
  /// A null cell gives the id 0.
  Bar(const QORPolyOverlayCell* cell, int a, int b);
  /// The bar with that number in the cell; the null key when the cell has none.
  Bar(const QORPolyOverlayCell* cell, int barIndex);
  /// A null record gives the null key.
  explicit Bar(const QORPolyOverlayBar* bar);

  constexpr bool IsNull() const { return cellId == 0 && vertex[0] == 0 && vertex[1] == 0; }
  constexpr bool operator==(const Bar& other) const {
    return cellId == other.cellId && vertex[0] == other.vertex[0] && vertex[1] == other.vertex[1];
  }
  constexpr std::strong_ordering operator<=>(const Bar& other) const {
    if (cellId != other.cellId) return cellId <=> other.cellId;
    return vertex[0] != other.vertex[0] ? vertex[0] <=> other.vertex[0] : vertex[1] <=> other.vertex[1];
  }
};

/// Two 32-bit numbers side by side in one word, which the sets then scramble.
constexpr std::size_t PairHash(unsigned a, unsigned b) { return std::size_t{a} << 32 | b; }

}  // namespace PolyOverlay

template <>
struct QORComparator<PolyOverlay::Tip> {
  using Key = PolyOverlay::Tip;
  static bool Equal(const Key& a, const Key& b) { return a == b; }
  static std::size_t Hash(const Key& key) { return PolyOverlay::PairHash(key.cellId, key.vertex); }
};

template <>
struct QORComparator<PolyOverlay::Triangle> {
  using Key = PolyOverlay::Triangle;
  static bool Equal(const Key& a, const Key& b) { return a == b; }
  static std::size_t Hash(const Key& key) { return PolyOverlay::PairHash(key.cellId, key.triangle); }
};

template <>
struct QORComparator<PolyOverlay::Bar> {
  using Key = PolyOverlay::Bar;
  static bool Equal(const Key& a, const Key& b) { return a == b; }
  static std::size_t Hash(const Key& key) {
    constexpr std::size_t largeOdd = 0xff51afd7ed558ccdu;
    return PolyOverlay::PairHash(key.vertex[0], key.vertex[1]) + key.cellId * largeOdd;
  }
};
