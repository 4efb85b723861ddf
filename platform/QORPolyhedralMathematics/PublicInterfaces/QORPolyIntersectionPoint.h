#pragma once

#include <cstdint>

/// Where a point of an intersection lies on each of two triangles, told by the elements that carry it and not
/// by coordinates. It is always the lowest element: a corner before an edge before the inside.
///
/// Corners and edges are numbered 0 to 2 in the order in which the triangle was passed; edge k joins corner k
/// to corner (k + 1) mod 3. A segment in place of a triangle has corners 0 and 1 and edge 0.
struct QORPolyIntersectionPoint {
  enum Kind { Corner = 1, Edge = 2, Inside = 3 };

  /// Bit k: the point lies on edge k of the first triangle; bit 3 + k: on edge k of the second. A corner lies
  /// on two.
  uint8_t code = 0;

  int GetKind(int side) const {
    constexpr Kind kinds[8] = {Inside, Edge, Edge, Corner, Edge, Corner, Corner, Corner};
    return kinds[GetEdges(side)];
  }
  /// Number of the corner or edge; 0 for a point inside.
  int GetNumber(int side) const {
    constexpr int numbers[8] = {0, 0, 1, 1, 2, 0, 2, 0};
    return numbers[GetEdges(side)];
  }
  /// Bit k: the point lies on edge k of this triangle.
  int GetEdges(int side) const { return side == 0 ? code & 7 : code >> 3 & 7; }
  bool operator==(const QORPolyIntersectionPoint&) const = default;
};
