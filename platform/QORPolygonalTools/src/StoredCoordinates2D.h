/*
 * Answers order and side questions about vertices from the positions in the graph, read anew at
 * each call, so that a moved vertex counts at once.
 */
#pragma once

#include "PolygonGraph2D.h"
#include "QORExpShewchuk.h"

namespace Poly::Planar {

/// Exact signs about vertices at their stored positions.
class StoredCoordinates2D {
 public:
  explicit StoredCoordinates2D(PolygonGraph2D& graph) : _graph(graph) {}

  const QORMathPoint2D& At(int vertex) { return _graph.Vertex(vertex).position; }
  static int Compare(const QORMathPoint2D& p, const QORMathPoint2D& q) {
    // x decides and y breaks ties: (1,5) comes after (1,3) but before (2,0).
    return p.x != q.x ? (p.x < q.x ? -1 : 1) : (p.y > q.y) - (p.y < q.y);
  }
  int Compare(int a, int b) { return Compare(At(a), At(b)); }
  int Orientation(int a, int b, int c) {
    const double* apex = At(c).data();
    return static_cast<int>(QORExpShewchuk::orient2d(At(a).data(), At(b).data(), apex, apex));
  }
  bool Estimate(int vertex, QORMathPoint2D& position) {
    position = At(vertex);
    return true;
  }

 private:
  PolygonGraph2D& _graph;
};

}  // namespace Poly::Planar
