#pragma once

#include "QORMathPoint.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyIntersectionPoint.h"

/// Intersects two triangles exactly: every answer follows from signs that are right for any finite
/// coordinates, so there is no tolerance. One object for each thread, used for pair after pair; it allocates
/// nothing.
class QOR_EXPORT QORPolyTriangleIntersector {
 public:
  /// What Intersect answers.
  enum Result {
    Degenerate = -6,  ///< one of the triangles has no area, and the other's plane does not keep them apart
    Nothing = 0,
    OnePoint = 1,
    OneSegment = 2,
    Overlap = 3  ///< both lie in one plane and have an area in common
  };

  explicit QORPolyTriangleIntersector(const QORPolyExactArithmetic& arithmetic) : _arithmetic(arithmetic) {}

  int Intersect(const QORMathPoint first[3], const QORMathPoint second[3]);
  int Intersect(const QORMathPoint& a0, const QORMathPoint& a1, const QORMathPoint& a2,
                const QORMathPoint& b0, const QORMathPoint& b1, const QORMathPoint& b2);
  /// The triangles (common, a1, a2) and (common, b1, b2). Their common corner counts as a point of the
  /// intersection.
  int Intersect(const QORMathPoint& common, const QORMathPoint& a1, const QORMathPoint& a2,
                const QORMathPoint& b1, const QORMathPoint& b2);

  /// The points of the last intersection, common corners included: one; the two ends of a segment, which runs
  /// along (normal of the first) x (normal of the second) when the planes cross; or the 3 to 6 corners of an
  /// overlap, each joined to the next and the last to the first.
  const QORPolyIntersectionPoint* GetIntersectionPoints(int& count) const {
    count = _count;
    return _points;
  }

 private:
  using Corners = const QORMathPoint* const (&)[3];

  int Run(Corners a, Corners b);
  int RunInOnePlane(Corners a, Corners b);
  void SidesOfPlane(Corners plane, Corners triangle, int sides[3]) const;
  void Add(int onFirst, int onSecond) {
    _points[_count++].code = static_cast<uint8_t>(onFirst | onSecond << 3);
  }

  QORPolyExactArithmetic _arithmetic;
  int _count = 0;
  QORPolyIntersectionPoint _points[6];
};
