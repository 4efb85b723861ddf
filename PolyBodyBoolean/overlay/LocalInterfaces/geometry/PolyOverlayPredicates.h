#pragma once

#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayExactPoint.h"

// Exact predicates in two forms: on plain positions, and ("Implicit") on point handles. Signs are -1, 0 or +1
// and right in every rounding mode. Predicates named 2D look at x and y only.

namespace PolyOverlay {

/// The coordinate plane in which points are looked at.
enum ProjectionAxis : unsigned { ProjectionXY = 0, ProjectionYZ = 1, ProjectionZX = 2 };

/// What `LocateInTriangle2D` answers.
enum TriangleLocation : int { OutsideTriangle = -1, OnTriangleEdge = 0, InsideTriangle = 1 };

/// Sign of a - b along one axis.
int ImplicitCompareX(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b);
int ImplicitCompareY(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b);
int ImplicitCompareZ(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b);

/// Sign of a - b along x, and along y where x is equal.
int CompareXY(const QORMathPoint& a, const QORMathPoint& b);
int ImplicitCompareXY(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b);  // spare

inline bool ArePointsEqual2D(const QORMathPoint& a, const QORMathPoint& b) {
  return a.x == b.x && a.y == b.y;
}
bool ImplicitArePointsEqual2D(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b);  // spare
inline bool ArePointsEqual3D(const QORMathPoint& a, const QORMathPoint& b) { return a == b; }
bool ImplicitArePointsEqual3D(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b);
/// Returns true if the points are equal in the plane of a `ProjectionAxis`; in space for any other value.
bool ImplicitArePointsEqualProjected(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                                     unsigned axis);  // spare

/// +1 when a, b, c turn counter-clockwise in the named plane, with its first axis to the right.
int OrientationXY(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c);
int OrientationYZ(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c);  // spare
int OrientationZX(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c);  // spare
int ImplicitOrientationXY(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                          const QORPolyOverlayExactPoint& c);
int ImplicitOrientationYZ(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                          const QORPolyOverlayExactPoint& c);  // spare
int ImplicitOrientationZX(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                          const QORPolyOverlayExactPoint& c);  // spare

/// The orientation in the plane of a `ProjectionAxis`; 0 for any other value.
int ProjectedOrientation(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, unsigned axis);
int ImplicitProjectedOrientation(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                                 const QORPolyOverlayExactPoint& c, unsigned axis);

/// Returns the first `ProjectionAxis` in whose plane a, b, c keep an area, and writes their orientation
/// there. For points on one line it returns `ProjectionZX` with the sign 0.
unsigned FindProjectionOrientation(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                                   int* sign = nullptr);
unsigned ImplicitFindProjectionOrientation(const QORPolyOverlayExactPoint& a,
                                           const QORPolyOverlayExactPoint& b,
                                           const QORPolyOverlayExactPoint& c, int* sign = nullptr);

/// Returns true if one line holds all three points, also when some coincide.
bool ImplicitAreCollinear3D(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                            const QORPolyOverlayExactPoint& c);

/// Returns true if a and c lie on one line with b, both strictly on the same side of it.
bool IsCollinearOverlap2D(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c);  // spare
bool ImplicitIsCollinearOverlap2D(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                                  const QORPolyOverlayExactPoint& c);  // spare

/// Returns true if p lies on the segment from a to b, its ends included.
bool IsPointOnSegment2D(const QORMathPoint& p, const QORMathPoint& a, const QORMathPoint& b);  // spare
bool ImplicitIsPointOnSegment2D(const QORPolyOverlayExactPoint& p, const QORPolyOverlayExactPoint& a,
                                const QORPolyOverlayExactPoint& b);  // spare

/// Returns true if p lies in the closed box around a, b and c.
bool IsInTriangleBox2D(const QORMathPoint& p, const QORMathPoint& a, const QORMathPoint& b,
                       const QORMathPoint& c);
bool ImplicitIsInTriangleBox2D(const QORPolyOverlayExactPoint& p, const QORPolyOverlayExactPoint& a,
                               const QORPolyOverlayExactPoint& b,
                               const QORPolyOverlayExactPoint& c);  // spare

/// Returns the `TriangleLocation` of p in the triangle a, b, c, which must have an area. On an edge it writes
/// the edge's number: edge k starts at corner k, and at a corner the first of 2, 0, 1 that holds it is named.
int LocateInTriangle2D(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                       const QORMathPoint& p, int* edge = nullptr);
int ImplicitLocateInTriangle2D(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                               const QORPolyOverlayExactPoint& c, const QORPolyOverlayExactPoint& p,
                               int* edge = nullptr);

/// Returns 1 for segments that cross properly or touch in a common end, 2 for segments that overlap along one
/// line, and 0 for all others, also when an end lies inside the other segment. Ends are common when they are
/// equal in space.
int IntersectSegments2D(const QORMathPoint& a1, const QORMathPoint& a2, const QORMathPoint& b1,
                        const QORMathPoint& b2);  // spare
int ImplicitIntersectSegments2D(const QORPolyOverlayExactPoint& a1, const QORPolyOverlayExactPoint& a2,
                                const QORPolyOverlayExactPoint& b1,
                                const QORPolyOverlayExactPoint& b2);  // spare

/// Returns the number of the lowest corner by z, then y, then x; of equal ones the last.
int LowestCornerZYX(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2);  // spare
int ImplicitLowestCornerZYX(const QORPolyOverlayExactPoint corners[3]);

/// +1 when d lies on the side to which (b-a)x(c-a) points.
inline int ExactOrientation3D(const QORPolyExactArithmetic& arithmetic, const QORMathPoint& a,
                              const QORMathPoint& b, const QORMathPoint& c, const QORMathPoint& d) {
  return arithmetic.Orientation3D(a, b, c, d);
}
int ImplicitOrientation3D(const QORPolyOverlayExactPoint& a, const QORPolyOverlayExactPoint& b,
                          const QORPolyOverlayExactPoint& c, const QORPolyOverlayExactPoint& d);

}  // namespace PolyOverlay
