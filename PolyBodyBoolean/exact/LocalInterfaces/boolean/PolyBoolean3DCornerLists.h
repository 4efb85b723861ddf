#pragma once

#include <algorithm>
#include <vector>

#include "PolyBoolean3DBoundary.h"

namespace Poly::Boolean3D {

/// Triangles by corner: corner k of triangle t is 3 t + k, and the corners at one point form a list.
class CornerLists {
 public:
  CornerLists(std::vector<Boundary::Triangle>& triangles, std::size_t nbPoints)
      : _triangles(triangles), _first(nbPoints), _counts(nbPoints), _links(3 * triangles.size()) {
    LinkAll();
  }

  /// Makes all lists anew, after others have changed the triangles.
  void LinkAll() {
    std::ranges::fill(_first, -1);
    std::ranges::fill(_counts, 0);
    for (int t = 0; t < static_cast<int>(_triangles.size()); ++t)
      if (!_triangles[t].IsGone())
        for (int k = 0; k < 3; ++k) Link(3 * t + k);
  }

  int Count(int point) const { return _counts[point]; }
  int PointAt(int corner) const { return _triangles[corner / 3].corners[corner % 3]; }
  static int Next(int corner) { return corner % 3 == 2 ? corner - 2 : corner + 1; }
  static int Previous(int corner) { return corner % 3 == 0 ? corner + 2 : corner - 1; }

  int AnyAt(int point) const { return _first[point]; }  ///< -1: none
  template <class Visit>
  void ForEachAt(int point, const Visit& visit) const {
    for (int corner = _first[point]; corner >= 0; corner = _links[corner].next) visit(corner);
  }

  /// A corner from which an edge runs between these points and for which `accept` is true, or -1.
  template <class Accept>
  int FindEdge(int from, int to, const Accept& accept) const {
    if (Count(from) < Count(to))
      return FindAt(from, [&](int corner) { return PointAt(Next(corner)) == to && accept(corner); });
    const int end =
        FindAt(to, [&](int corner) { return PointAt(Previous(corner)) == from && accept(Previous(corner)); });
    return end < 0 ? -1 : Previous(end);
  }
  bool AreJoined(int a, int b) const {
    const auto any = [](int) { return true; };
    return FindEdge(a, b, any) >= 0 || FindEdge(b, a, any) >= 0;
  }
  /// The triangles that have an edge between these points, in either direction.
  int CountEdges(int a, int b) const {
    int count = 0;
    ForEachAt(a, [&](int corner) { count += PointAt(Next(corner)) == b || PointAt(Previous(corner)) == b; });
    return count;
  }
  /// The triangle with these corners in this turn, or -1.
  int FindTriangle(int a, int b, int c) const {
    const int corner = FindEdge(a, b, [&](int from) { return PointAt(Previous(from)) == c; });
    return corner < 0 ? -1 : corner / 3;
  }

  void Move(int corner, int point) {
    Unlink(corner);
    _triangles[corner / 3].corners[corner % 3] = point;
    Link(corner);
  }
  void Remove(int triangle) {
    for (int k = 0; k < 3; ++k) Unlink(3 * triangle + k);
    _triangles[triangle].corners.fill(0);
  }

 private:
  /// Stops and returns the corner for which `visit` is true, or -1.
  template <class Visit>
  int FindAt(int point, const Visit& visit) const {
    for (int corner = _first[point]; corner >= 0; corner = _links[corner].next)
      if (visit(corner)) return corner;
    return -1;
  }

  void Link(int corner) {
    int& first = _first[PointAt(corner)];
    _links[corner] = {-1, first};
    if (first >= 0) _links[first].previous = corner;
    first = corner;
    ++_counts[PointAt(corner)];
  }
  void Unlink(int corner) {
    const auto [previous, next] = _links[corner];
    (previous >= 0 ? _links[previous].next : _first[PointAt(corner)]) = next;
    if (next >= 0) _links[next].previous = previous;
    --_counts[PointAt(corner)];
  }

  struct Links {
    int previous, next;
  };
  std::vector<Boundary::Triangle>& _triangles;
  std::vector<int> _first, _counts;  ///< by point
  std::vector<Links> _links;         ///< by corner
};

}  // namespace Poly::Boolean3D
