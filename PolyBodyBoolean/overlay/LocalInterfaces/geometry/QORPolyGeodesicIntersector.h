#pragma once

#include "QORPolyOverlayExactPoint.h"

/// Intersects arcs of great circles around a centre, exactly. A point stands for its direction from the
/// centre, and two points for the shorter arc between their directions: the trace that a triangle leaves on a
/// small sphere around one of its corners.
class QORPolyGeodesicIntersector {
 public:
  using Point = QORPolyOverlayExactPoint;

  enum Result : int {
    FirstArcDegenerate = -9,  ///< its ends lie on one line with the centre
    SecondArcDegenerate = -8,
    Apart = 0,
    Touching = 1,  ///< they meet in one direction, which is an end of at least one of them: see `GetTouch`
    Crossing = 2,  ///< they cross, or run along each other for a stretch
  };

  /// Where two arcs touch: the number (0 or 1) of the end on each, or `NoEnd` when it is inside that arc.
  struct Touch {
    static constexpr int NoEnd = -1;
    int endOfFirst = NoEnd;
    int endOfSecond = NoEnd;

    bool IsEndToEnd() const { return endOfFirst != NoEnd && endOfSecond != NoEnd; }
  };

  explicit QORPolyGeodesicIntersector(const Point& centre) : _centre(centre) {}
  explicit QORPolyGeodesicIntersector(const QORMathPoint& centre) : _centre(centre) {}

  /// Intersects the arc from r to q with the arc from a to b.
  Result Intersect(const Point& r, const Point& q, const Point& a, const Point& b);
  Result Intersect(const QORMathPoint& r, const QORMathPoint& q, const QORMathPoint& a,
                   const QORMathPoint& b) {
    return Intersect(Point(r), Point(q), Point(a), Point(b));
  }
  /// Valid after the answer `Touching`.
  const Touch& GetTouch() const { return _touch; }

  bool ArePointsAndOriginColinear(const Point& p, const Point& q) const;
  /// For two points on one line with the centre: returns true if it lies strictly between them.
  bool ArePointsOnOppositeSides(const Point& p, const Point& q) const;

 private:
  Result IntersectOnOneCircle(const Point& r, const Point& q, const Point& a, const Point& b);

  Point _centre;
  Touch _touch;
};
