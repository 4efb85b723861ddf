#pragma once

#include "PolygonGraph2D.h"
#include "QORPolyExactCoordinateInterface2D.h"

namespace Poly::Planar {

/// A bar under the sweep line by numbers: the ends of its line in sweep order, and its right end.
struct SweptBar2D {
  int bar, lineStart, lineEnd, right;
};

/// Geometry of vertices that only the caller can place.
class ExactCoordinates2D {
 public:
  ExactCoordinates2D(PolygonGraph2D& graph, QORPolyExactCoordinateInterface2D& caller)
      : _graph(graph), _caller(caller) {}

  int Compare(int a, int b) { return _caller.Compare(&_graph.Vertex(a), &_graph.Vertex(b)); }
  int Orientation(int a, int b, int c) {
    return _caller.Orientation(&_graph.Vertex(a), &_graph.Vertex(b), &_graph.Vertex(c));
  }
  bool Estimate(int vertex, QORMathPoint2D& position) {
    return _caller.Estimate(&_graph.Vertex(vertex), position);
  }
  /// A new vertex where two neighbours cross, or 0.
  int Cross(const SweptBar2D& lower, const SweptBar2D& upper) {
    if (_graph.IsFrozen()) {
      if (Orientation(upper.lineStart, upper.lineEnd, lower.right) > 0 &&
          Orientation(lower.lineStart, lower.lineEnd, upper.right) < 0)
        throw PolygonGraph2D::NeedsEdit();
      return 0;
    }
    const QORPolyVertex2D* vertex = _caller.IsIntersecting(Name(lower), Name(upper));
    return vertex ? vertex->index : 0;
  }

 private:
  QORPolyExactCoordinateInterface2D::Bar Name(const SweptBar2D& swept) {
    return {&_graph.Bar(swept.bar), &_graph.Vertex(swept.lineStart), &_graph.Vertex(swept.lineEnd),
            &_graph.Vertex(swept.right)};
  }

  PolygonGraph2D& _graph;
  QORPolyExactCoordinateInterface2D& _caller;
};

}  // namespace Poly::Planar
