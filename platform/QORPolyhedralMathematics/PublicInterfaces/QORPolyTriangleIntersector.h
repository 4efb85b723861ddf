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

  /// What GetKind answers.
  enum Kind { InOnePlane = -1, InTwoPlanes = 0 };

  /// While this is on, `GetBarycentricCoordinates` answers for the points of every intersection.
  void ComputeBarycentricCoordinates(bool on = true) { _computesWeights = on; }
  /// While this is on, triangles that lie in one plane answer `Nothing`.
  void IgnoreCoplanarTriangles(bool on = true) { _ignoresOnePlane = on; }

  int Intersect(const QORMathPoint first[3], const QORMathPoint second[3]);
  int Intersect(const QORMathPoint& a0, const QORMathPoint& a1, const QORMathPoint& a2,
                const QORMathPoint& b0, const QORMathPoint& b1, const QORMathPoint& b2);
  /// The triangles (common, a1, a2) and (common, b1, b2). Their common corner counts as a point of the
  /// intersection.
  int Intersect(const QORMathPoint& common, const QORMathPoint& a1, const QORMathPoint& a2,
                const QORMathPoint& b1, const QORMathPoint& b2);
  /// The triangles (common0, common1, a) and (common0, common1, b). Both common corners count as points of
  /// the intersection.
  int Intersect(const QORMathPoint& common0, const QORMathPoint& common1, const QORMathPoint& a,
                const QORMathPoint& b);

  /// Whether the last two triangles lie in one plane.
  int GetKind() const { return _relativeOrientation != 0 ? InOnePlane : InTwoPlanes; }
  /// For two triangles of one plane +1 when they turn the same way and -1 when not; 0 for all others.
  int GetRelativeOrientation() const { return _relativeOrientation; }

  /// The points of the last intersection, common corners included: one; the two ends of a segment, which runs
  /// along (normal of the first) x (normal of the second) when the planes cross; or the 3 to 6 corners of an
  /// overlap, each joined to the next and the last to the first.
  const QORPolyIntersectionPoint* GetIntersectionPoints(int& count) const {
    count = _count;
    return _points;
  }
  /// The weights of the three corners of triangle `side` (0 or 1) in one of those points. They are right to
  /// the last place, however the triangles meet, and exactly 0 where the point's code says so.
  const double* GetBarycentricCoordinates(int point, int side) const { return _weights[point][side]; }

 private:
  using Corners = const QORMathPoint* const (&)[3];

  int Run(Corners a, Corners b);
  int FindCodes(Corners a, Corners b);
  int RunInOnePlane(Corners a, Corners b);
  void SidesOfPlane(Corners plane, Corners triangle, int sides[3]) const;
  void Add(int onFirst, int onSecond) {
    _points[_count++].code = static_cast<uint8_t>(onFirst | onSecond << 3);
  }

  QORPolyExactArithmetic _arithmetic;
  bool _computesWeights = false, _ignoresOnePlane = false;
  int _relativeOrientation = 0;
  int _count = 0;
  QORPolyIntersectionPoint _points[6];
  double _weights[6][2][3];
};
