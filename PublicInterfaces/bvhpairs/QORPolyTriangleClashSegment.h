#pragma once

#include "QORMathPoint.h"

struct QORPolyIntersectionPoint;
class QORPolyTriangleIntersector;

/// Whether two triangles meet, and the segment that they have in common when their planes cross.
class QOR_EXPORT QORPolyTriangleClashSegment {
 public:
  /// Leaves the intersector with the intersection of the two triangles.
  QORPolyTriangleClashSegment(const QORMathPoint first[3], const QORMathPoint second[3],
                              QORPolyTriangleIntersector& intersector);

  bool IsIntersecting() const { return _intersecting; }
  /// The two ends of the segment. Null when the triangles do not meet, touch in one point, or lie in one
  /// plane and overlap.
  const QORMathPoint* GetSegment() const { return _hasSegment ? _segment : nullptr; }
  const QORMathPoint* GetSegment(bool& isIntersecting) const {
    isIntersecting = _intersecting;
    return GetSegment();
  }

  /// Where a point lies that an intersector found on two triangles.
  static QORMathPoint GetPoint(const QORPolyIntersectionPoint& place, const QORMathPoint first[3],
                               const QORMathPoint second[3]);

 private:
  bool _intersecting = false, _hasSegment = false;
  QORMathPoint _segment[2];
};
