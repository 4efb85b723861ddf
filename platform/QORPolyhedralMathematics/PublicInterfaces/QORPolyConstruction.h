#pragma once

#include "QORMathPoint.h"
#include "QORResult.h"

/// Points where two elements cross, rounded to doubles. The same elements give the same bits, in whatever
/// order their points are passed, so that neighbours agree on the points of their common edge.
struct QOR_EXPORT QORPolyConstruction {
  /// Of two segments that are known to cross. Fails, and leaves the point as it was, when they are parallel.
  static HRESULT ConstructIntersection(const QORMathPoint& a0, const QORMathPoint& a1, const QORMathPoint& b0,
                                       const QORMathPoint& b1, QORMathPoint& point);
  /// Of a segment with the plane of a triangle between its ends. Fails when they are parallel.
  static HRESULT ConstructIntersection(const QORMathPoint& start, const QORMathPoint& end,
                                       const QORMathPoint& t0, const QORMathPoint& t1, const QORMathPoint& t2,
                                       QORMathPoint& point);
};
