#pragma once

#include "QORExport.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyIntersection.h"

class QORPolyBar2D;

/// Finds where two bars of a planar graph meet, from the stored positions of their vertices.
///
/// Whether and how they meet is exact; the weights are right to a few units in the last place. It changes
/// nothing and may be used from several threads.
class QOR_EXPORT QORPolyBarDefaultIntersector2D {
 public:
  explicit QORPolyBarDefaultIntersector2D(const QORPolyExactArithmetic& arithmetic)
      : _arithmetic(arithmetic) {}

  QORPolyIntersection Intersect(const QORPolyBar2D* first, const QORPolyBar2D* second) const;
  /// Returns true if the point lies on the bar, ends included, and then gives the weights of the two ends.
  bool IsPointOnBar(const QORMathPoint2D&, const QORPolyBar2D*, double weights[2]) const;

 private:
  QORPolyIntersection IntersectOnOneLine(const QORPolyBar2D* first, const QORPolyBar2D* second) const;

  QORPolyExactArithmetic _arithmetic;
};
