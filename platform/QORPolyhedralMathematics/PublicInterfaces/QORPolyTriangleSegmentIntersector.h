#pragma once

#include "QORMathPoint.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyIntersectionPoint.h"

/// Intersects a triangle and a segment exactly, without a tolerance. One object for each thread; it allocates
/// nothing.
class QOR_EXPORT QORPolyTriangleSegmentIntersector {
 public:
  explicit QORPolyTriangleSegmentIntersector(const QORPolyExactArithmetic& arithmetic)
      : _arithmetic(arithmetic) {}

  /// From now on a segment that lies in the triangle's plane does not meet the triangle.
  void IgnoreCoplanarTriangles(bool ignore = true) { _ignoreCoplanar = ignore; }

  /// 0: nothing. 1: they cross or touch in one point. 2: the segment lies in the triangle's plane and they
  /// have a segment in common. A triangle without area meets nothing.
  int Intersect(const QORMathPoint& t0, const QORMathPoint& t1, const QORMathPoint& t2,
                const QORMathPoint& start, const QORMathPoint& end);

  /// The points of the last intersection. Side 0 is the triangle, side 1 the segment: there a corner is its
  /// start (0) or its end (1), and edge 0 what lies between.
  const QORPolyIntersectionPoint* GetIntersectionPoints(int& count) const {
    count = _count;
    return _points;
  }

 private:
  int RunInOnePlane(const QORMathPoint* const (&triangle)[3], const QORMathPoint& start,
                    const QORMathPoint& end);
  void Add(int onTriangle, int onSegment) {
    _points[_count++].code = static_cast<uint8_t>(onTriangle | onSegment << 3);
  }

  QORPolyExactArithmetic _arithmetic;
  bool _ignoreCoplanar = false;
  int _count = 0;
  QORPolyIntersectionPoint _points[2];
};
