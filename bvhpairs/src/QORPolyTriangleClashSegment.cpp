/*
 * Intersects two triangles and, where they cross in a segment, works out its two ends as
 * coordinates. The constructor takes the symbolic points of the intersector, leaves out contacts
 * within one plane, and has GetPoint turn each remaining point into a position.
 */
#include "QORPolyTriangleClashSegment.h"

#include <algorithm>

#include "QORPolyConstruction.h"
#include "QORPolyTriangleIntersector.h"

namespace {

/// Triangles of one plane may have an edge in common without overlapping. That is no place where two surfaces
/// cross: inside a contact, such edges would draw the triangles into the curves.
bool AreInOnePlane(const QORPolyIntersectionPoint points[2], const QORMathPoint a[3],
                   const QORMathPoint b[3]) {
  // Nonzero when both points lie on a common edge of that triangle: edge bits 011 and 010 share
  // 010.
  const auto areOnOneEdge = [&](int side) { return points[0].GetEdges(side) & points[1].GetEdges(side); };
  if (!areOnOneEdge(0) || !areOnOneEdge(1)) return false;
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  // The plane test is still needed, since two triangles folded about a common edge pass the edge
  // test too, and their segment must stay.
  return std::all_of(b, b + 3,
                     [&](const QORMathPoint& p) { return !arithmetic.Orientation3D(a[0], a[1], a[2], p); });
}

}  // namespace

QORMathPoint QORPolyTriangleClashSegment::GetPoint(const QORPolyIntersectionPoint& place,
                                                   const QORMathPoint a[3], const QORMathPoint b[3]) {
  const int i = place.GetNumber(0), j = place.GetNumber(1);
  const bool onEdgeOfA = place.GetKind(0) == QORPolyIntersectionPoint::Edge;
  const bool onEdgeOfB = place.GetKind(1) == QORPolyIntersectionPoint::Edge;
  // Corners come before all constructions, so that their input coordinates are returned without
  // rounding.
  if (place.GetKind(0) == QORPolyIntersectionPoint::Corner) return a[i];
  if (place.GetKind(1) == QORPolyIntersectionPoint::Corner) return b[j];
  // Elements that cross are not parallel, so that none of these fails.
  QORMathPoint point;
  // Edge i runs from corner i to corner (i + 1) % 3, so edge 2 goes from corner 2 back to 0. With
  // one edge only, the point lies where it pierces the other triangle's plane.
  if (onEdgeOfA && onEdgeOfB)
    QORPolyConstruction::ConstructIntersection(a[i], a[(i + 1) % 3], b[j], b[(j + 1) % 3], point);
  else if (onEdgeOfA)
    QORPolyConstruction::ConstructIntersection(a[i], a[(i + 1) % 3], b[0], b[1], b[2], point);
  else
    QORPolyConstruction::ConstructIntersection(b[j], b[(j + 1) % 3], a[0], a[1], a[2], point);
  return point;
}

QORPolyTriangleClashSegment::QORPolyTriangleClashSegment(const QORMathPoint first[3],
                                                         const QORMathPoint second[3],
                                                         QORPolyTriangleIntersector& intersector) {
  const int result = intersector.Intersect(first, second);
  // Set before the returns below: triangles may intersect and yet have no segment, as those in one
  // plane that meet along an edge.
  _intersecting = result > QORPolyTriangleIntersector::Nothing;
  if (result != QORPolyTriangleIntersector::OneSegment) return;
  int count;
  const QORPolyIntersectionPoint* points = intersector.GetIntersectionPoints(count);
  _hasSegment = !AreInOnePlane(points, first, second);
  if (!_hasSegment) return;
  for (int i = 0; i < 2; ++i) _segment[i] = GetPoint(points[i], first, second);
}
