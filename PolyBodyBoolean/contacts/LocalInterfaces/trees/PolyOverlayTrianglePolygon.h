#pragma once

#include "QORMathBox.h"

namespace PolyOverlay {

/// What is left of a triangle after clipping by planes across the axes: a convex polygon, up to rounding.
class TrianglePolygon {
 public:
  TrianglePolygon() = default;
  explicit TrianglePolygon(const QORMathPoint corners[3]) {
    for (int k = 0; k < 3; ++k) PushVertex(corners[k]);
  }

  /// Returns the box around the vertices; it is empty when nothing is left.
  QORMathBox GetBox() const;

  /// Writes the part of `source` whose coordinate on the axis is at least (`keepAbove`) or at most `value`.
  static void ClipPolygon(const TrianglePolygon& source, int axis, double value, bool keepAbove,
                          TrianglePolygon& target);
  /// Returns the box around the part of a triangle that lies in a box.
  static QORMathBox GetBoxOfPart(const QORMathPoint corners[3], const QORMathBox& box);

 private:
  /// A plane adds one vertex to a convex polygon, and at most half as many as there are to one that rounding
  /// has bent: 3, 4, 6, 9, 13, 19, 28 for the six planes of a box.
  static constexpr int MaxVertices = 28;

  void PushVertex(const QORMathPoint& p) {
    for (int axis = 0; axis < 3; ++axis) _vertices[_count][axis] = p[axis];
    ++_count;
  }
  QORMathPoint GetVertex(int k) const { return {_vertices[k][0], _vertices[k][1], _vertices[k][2]}; }

  int _count = 0;
  double _vertices[MaxVertices][3];
};

}  // namespace PolyOverlay
