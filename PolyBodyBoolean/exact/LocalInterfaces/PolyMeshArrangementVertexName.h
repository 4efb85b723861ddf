#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

namespace Poly::MeshArrangement {

/// A line in the plane of a triangle: that of an input edge, or the one in which another triangle's plane
/// meets the plane.
struct Line {
  int a = -1, b = -1;  ///< the ends of the edge, a < b; or the other triangle, and b = -1

  static Line OfEdge(int a, int b) { return a < b ? Line{a, b} : Line{b, a}; }
  static Line OfTriangle(int triangle) { return {triangle, -1}; }
  bool IsEdge() const { return b >= 0; }
  auto operator<=>(const Line&) const = default;
};

/// Tells a vertex by the input elements that meet in it. The same name always means the same point, in
/// whatever triangle it is met; a point in which many elements meet may have several names.
struct VertexName {
  enum Kind : int { Input, TwoEdges, EdgeAndTriangle, ThreeTriangles };
  Kind kind;
  std::array<int, 4> elements;  ///< unused ones are -1

  static VertexName OfInput(int point) { return {Input, {point, -1, -1, -1}}; }
  /// Where two lines in the plane of a triangle cross.
  static VertexName OfCrossing(int triangle, Line l, Line m) {
    if (!l.IsEdge() || (m.IsEdge() && m < l)) std::swap(l, m);
    if (m.IsEdge()) return {TwoEdges, {l.a, l.b, m.a, m.b}};
    if (l.IsEdge()) return {EdgeAndTriangle, {l.a, l.b, m.a, -1}};
    int planes[3] = {triangle, l.a, m.a};
    if (planes[0] > planes[1]) std::swap(planes[0], planes[1]);
    if (planes[1] > planes[2]) std::swap(planes[1], planes[2]);
    if (planes[0] > planes[1]) std::swap(planes[0], planes[1]);
    return {ThreeTriangles, {planes[0], planes[1], planes[2], -1}};
  }

  auto operator<=>(const VertexName&) const = default;

  std::size_t GetHash() const {
    std::uint64_t hash = kind;
    for (int element : elements) hash = (hash ^ static_cast<std::uint32_t>(element)) * 0x9E3779B97F4A7C15u;
    return hash ^ hash >> 32;
  }
};

}  // namespace Poly::MeshArrangement
