/*
 * Finds where a segment meets a triangle from the signs of orientations, and records each contact
 * as a place on the triangle and one on the segment. Intersect handles segments that reach or
 * cross the plane, with one contact at most, and passes those lying in it to RunInOnePlane. That
 * method relies on Intersect having reset _count.
 */
#include "QORPolyTriangleSegmentIntersector.h"

#include "TriangleElements.h"

using namespace TriangleElements;

namespace {

// The segment is coded like edge 0 of a triangle: its start has bits 5, its end bits 3 and its
// interior bit 1.
constexpr int Start = CornerBits(0), End = CornerBits(1), Within = 1;

}  // namespace

int QORPolyTriangleSegmentIntersector::Intersect(const QORMathPoint& t0, const QORMathPoint& t1,
                                                 const QORMathPoint& t2, const QORMathPoint& start,
                                                 const QORMathPoint& end) {
  _count = 0;
  const int startSide = _arithmetic.Orientation3D(t0, t1, t2, start);
  const int endSide = _arithmetic.Orientation3D(t0, t1, t2, end);
  const QORMathPoint* const triangle[3] = {&t0, &t1, &t2};
  if (startSide == 0 && endSide == 0) return _ignoreCoplanar ? 0 : RunInOnePlane(triangle, start, end);
  if (startSide == endSide) return 0;

  // Seen from its higher end, the segment's line passes all edges of the triangle on the left.
  const bool climbs = startSide < endSide;
  const QORMathPoint &low = climbs ? start : end, &high = climbs ? end : start;
  EdgeSides inside;
  for (int k = 0; k < 3; ++k) {
    inside.side[k] = _arithmetic.Orientation3D(low, high, *triangle[k], *triangle[Next(k)]);
    if (inside.side[k] < 0) return 0;
  }
  Add(inside.Element(), startSide == 0 ? Start : endSide == 0 ? End : Within);
  return _count;
}

int QORPolyTriangleSegmentIntersector::RunInOnePlane(const QORMathPoint* const (&triangle)[3],
                                                     const QORMathPoint& start, const QORMathPoint& end) {
  const TurnsInPlane turns(_arithmetic, triangle);
  // Without an area, the products below would be 0 and put both ends on all three edges.
  if (turns.OfTriangle() == 0) return 0;

  EdgeSides startIn, endIn;
  int corner[3];  // against the segment's line
  for (int k = 0; k < 3; ++k) {
    const QORMathPoint &p = *triangle[k], &q = *triangle[Next(k)];
    // Multiplying by the triangle's own turn makes inside positive for either order of its
    // corners.
    startIn.side[k] = turns.OfTriangle() * turns.Turn(p, q, start);
    endIn.side[k] = turns.OfTriangle() * turns.Turn(p, q, end);
    if (startIn.side[k] < 0 && endIn.side[k] < 0) return 0;
    corner[k] = turns.Turn(start, end, p);
  }
  const auto isEdgeBetweenEnds = [&](int k) { return startIn.side[k] * endIn.side[k] < 0; };

  if (startIn.IsWithin()) Add(startIn.Element(), Start);
  if (endIn.IsWithin() && !(start == end)) Add(endIn.Element(), End);
  for (int k = 0; k < 3; ++k) {
    // Either edge at the corner will do, since a segment running along one has product 0 there.
    if (corner[k] == 0 && (isEdgeBetweenEnds(k) || isEdgeBetweenEnds(Previous(k))))
      Add(CornerBits(k), Within);
    if (corner[k] * corner[Next(k)] < 0 && isEdgeBetweenEnds(k)) Add(1 << k, Within);
  }
  return _count;
}
