#pragma once

#include "QORExport.h"
#include "QORMathPoint2D.h"

class QORPolyPolygon2D;
class QORPolyVertex2D;
class QORPolyBar2D;

/// Answers every geometric question about the vertices of a polygon whose stored positions mean nothing.
///
/// Answers must be exact and agree with each other: the operators never look at a position, and each decision
/// rests on these signs alone. Exceptions pass through the operators.
class QOR_EXPORT QORPolyExactCoordinateInterface2D {
 public:
  /// A bar under the sweep line, with the line that it lies on: the ends, in sweep order, of the bar from
  /// which it was split.
  struct Bar {
    QORPolyBar2D* bar;
    QORPolyVertex2D *lineStart, *lineEnd;
    QORPolyVertex2D* right;  ///< present right end of the bar
  };

  explicit QORPolyExactCoordinateInterface2D(QORPolyPolygon2D& polygon) : _polygon(polygon) {}
  virtual ~QORPolyExactCoordinateInterface2D() = default;

  /// Order of two vertices: -1, 0 (same place) or +1; by x, then by y.
  virtual int Compare(QORPolyVertex2D* a, QORPolyVertex2D* b) {
    const int x = CompareX(a, b);
    return x ? x : CompareY(a, b);
  }
  virtual int CompareX(QORPolyVertex2D* a, QORPolyVertex2D* b) = 0;
  virtual int CompareY(QORPolyVertex2D* a, QORPolyVertex2D* b) = 0;
  /// +1 when a, b, c turn counter-clockwise, 0 on one line, else -1.
  virtual int Orientation(QORPolyVertex2D* a, QORPolyVertex2D* b, QORPolyVertex2D* c) = 0;

  /// Two bars, neighbours under the sweep line: a new vertex at their crossing, or null when they do not
  /// cross right of the line in a point inside both. An override calls this one and then writes down what the
  /// vertex is; nothing is asked about the vertex before.
  virtual QORPolyVertex2D* IsIntersecting(const Bar& lower, const Bar& upper);

  /// A position near the vertex, for the shape of triangles only; false when unknown.
  virtual bool Estimate(QORPolyVertex2D*, QORMathPoint2D&) { return false; }

 protected:
  QORPolyPolygon2D& _polygon;
};
