#pragma once

#include <vector>

#include "ExactCoordinates2D.h"
#include "QORExpShewchuk.h"

/// Geometry of vertices at their stored positions. Signs are exact, but a crossing is rounded to doubles,
/// which bends its bars a little and may make new crossings. So the sweep runs again until a pass bends
/// nothing.
///
/// Merely repeating would multiply the bars of a thin bundle. Therefore vertices that this run made, or on
/// which a crossing fell, are magnets: bars nearer than `_reach` pass through them too, and bars that end in
/// a magnet pass through every vertex as near. What the run has not touched attracts nothing.
class StoredCoordinates2D {
 public:
  static constexpr bool IsRounded = true;

  explicit StoredCoordinates2D(PolygonGraph2D& graph);

  void StartPass();
  bool MustRepeat() const { return _mustRepeat; }
  void Repeat() { _mustRepeat = true; }

  int Compare(int a, int b) {
    const QORMathPoint2D &p = At(a), &q = At(b);
    return p.x != q.x ? (p.x < q.x ? -1 : 1) : (p.y > q.y) - (p.y < q.y);
  }
  int Orientation(int a, int b, int c) {
    const double* apex = &At(c).x;
    return static_cast<int>(QORExpShewchuk::orient2d(&At(a).x, &At(b).x, apex, apex));
  }
  /// A new vertex between the place of the sweep line and the nearer right end, or 0.
  int Cross(const SweptBar2D& lower, const SweptBar2D& upper, int place);

  void SetMagnet(int vertex);
  bool IsMagnet(int vertex) const { return vertex < static_cast<int>(_magnets.size()) && _magnets[vertex]; }
  /// Does the segment pass through the vertex because one of them is a magnet?
  bool IsAttracted(int start, int end, int vertex);

 private:
  const QORMathPoint2D& At(int vertex) { return _graph.Vertex(vertex).position; }
  bool IsNear(const QORMathPoint2D&, int vertex);

  PolygonGraph2D& _graph;
  std::vector<char> _magnets;  ///< by vertex number
  double _reach;
  int _passes = 0;
  bool _mustRepeat = false;
};
