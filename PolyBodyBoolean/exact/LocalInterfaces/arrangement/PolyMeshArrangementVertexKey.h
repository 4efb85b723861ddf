#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "PolyMeshArrangementBarSupport.h"

namespace Poly::MeshArrangement {

/// Tells a vertex by the input elements that meet in it. The same key always means the same point, in
/// whatever triangle it is met; a point in which many elements meet may have several keys, of which the
/// smallest is the cheapest to compute with.
struct VertexKey {
  enum Kind : int { Input, TwoEdges, EdgeAndTriangle, ThreeTriangles };
  Kind kind;
  /// Points, for an input point or the ends of edges, then triangles; -1 where there is none.
  std::array<int, 4> elements;

  static VertexKey OfInput(int point) { return {Input, {point, -1, -1, -1}}; }
  /// Where two lines in the plane of a triangle cross. They cross in one point, so the key names one.
  static VertexKey OfCrossing(int owner, BarSupport l, BarSupport m) {
    if (!l.IsEdge() || (m.IsEdge() && m < l)) std::swap(l, m);
    if (m.IsEdge()) return {TwoEdges, {l.a, l.b, m.a, m.b}};
    if (l.IsEdge()) return {EdgeAndTriangle, {l.a, l.b, m.a, -1}};
    int planes[3] = {owner, l.a, m.a};
    if (planes[0] > planes[1]) std::swap(planes[0], planes[1]);
    if (planes[1] > planes[2]) std::swap(planes[1], planes[2]);
    if (planes[0] > planes[1]) std::swap(planes[0], planes[1]);
    return {ThreeTriangles, {planes[0], planes[1], planes[2], -1}};
  }

  auto operator<=>(const VertexKey&) const = default;

  std::size_t GetHash() const {
    std::uint64_t hash = kind;
    for (int element : elements) hash = (hash ^ static_cast<std::uint32_t>(element)) * 0x9E3779B97F4A7C15u;
    return hash ^ hash >> 32;
  }
};

}  // namespace Poly::MeshArrangement
