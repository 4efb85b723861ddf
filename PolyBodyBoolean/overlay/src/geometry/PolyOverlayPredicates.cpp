/*
 * Answers questions of order, turn and location about points, segments and triangles, for plain
 * coordinates as well as for handles of exact points. The exported functions mostly come in pairs
 * that enter the same template, where overload resolution picks the matching Compare and Turn.
 * Apart from equality, the search for a projection and the lowest corner, the compound tests look
 * at x and y alone. They multiply, add and compare the signs of the two primitives, so these have
 * to stay -1, 0 or 1.
 */
#include "PolyOverlayPredicates.h"

#include "PolyExactPredicates.h"

// Every predicate is written once, as a template over the kind of point, on two primitives that exist for
// both kinds: the comparison along an axis and the turn in a coordinate plane.

namespace PolyOverlay {

namespace {

using Handle = QORPolyOverlayExactPoint;

enum Axis { X = 0, Y = 1, Z = 2 };

int Compare(int axis, const QORMathPoint& a, const QORMathPoint& b) {
  return (a[axis] > b[axis]) - (a[axis] < b[axis]);
}
int Compare(int axis, const Handle& a, const Handle& b) {
  return Poly::Exact::CompareAlongAxis(axis, a.Get(), b.Get());
}

// The number of a plane is also its first axis, and the second follows cyclically: 0 takes (x, y),
// 1 (y, z) and 2 (z, x). A number beyond that gives 0, which a caller cannot tell from three
// points on a line.
int Turn(unsigned plane, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  if (plane > ProjectionZX) return 0;
  const int u = static_cast<int>(plane), v = (u + 1) % 3;
  const double flat[3][2] = {{a[u], a[v]}, {b[u], b[v]}, {c[u], c[v]}};
  return static_cast<int>(QORExpShewchuk::orient2d(flat[0], flat[1], flat[2], flat[2]));
}
int Turn(unsigned plane, const Handle& a, const Handle& b, const Handle& c) {
  switch (plane) {
    case ProjectionXY:
      return Poly::Exact::Orient2DXY(a.Get(), b.Get(), c.Get());
    case ProjectionYZ:
      return Poly::Exact::Orient2DYZ(a.Get(), b.Get(), c.Get());
    case ProjectionZX:
      // Orient2DXZ has its axes in the order x, z. This plane is (z, x), and swapping two axes
      // mirrors it, hence the minus; without it the two overloads of Turn would disagree.
      return -Poly::Exact::Orient2DXZ(a.Get(), b.Get(), c.Get());
    default:
      return 0;
  }
}

template <class P>
int CompareXThenY(const P& a, const P& b) {
  const int alongX = Compare(X, a, b);
  return alongX != 0 ? alongX : Compare(Y, a, b);
}

template <class P>
bool AreEqual(const P& a, const P& b) {
  return CompareXThenY(a, b) == 0 && Compare(Z, a, b) == 0;
}

// Takes the first plane in which the points are not on one line. ZX is returned untested, so a
// sign of 0 means that they are collinear in space. For (0,0,0), (1,0,0), (0,0,1) the turns in XY
// and YZ are 0, and the result is ZX with -1.
template <class P>
unsigned FindProjection(const P& a, const P& b, const P& c, int* sign) {
  for (const unsigned plane : {ProjectionXY, ProjectionYZ}) {
    const int turn = Turn(plane, a, b, c);
    if (sign) *sign = turn;
    if (turn != 0) return plane;
  }
  if (sign) *sign = Turn(ProjectionZX, a, b, c);
  return ProjectionZX;
}

// Here b is the common end, and a and c must lie on the same side of it. With x of 3, 1 and 2 the
// signs give 1 * 1, an overlap; with c at 0 they give 1 * -1. If a or c coincides with b, a factor
// is 0 and the answer is false.
template <class P>
bool IsCollinearOverlap(const P& a, const P& b, const P& c) {
  if (Turn(ProjectionXY, a, b, c) != 0) return false;
  const Axis axis = Compare(X, a, b) != 0 ? X : Y;
  return Compare(axis, a, b) * Compare(axis, c, b) > 0;
}

/// The axis along which the points of the line through a and b are told apart.
template <class P>
Axis AxisOfLine(const P& a, const P& b) {
  return Compare(Y, a, b) != 0 ? Y : X;
}

/// For p on the line through a and b: negative strictly between them, 0 at one of them, positive beyond.
template <class P>
int PlaceOnLine(Axis axis, const P& p, const P& a, const P& b) {
  return Compare(axis, p, a) * Compare(axis, p, b);
}

template <class P>
bool IsOnSegment(const P& p, const P& a, const P& b) {
  // All points are on one line with a segment that has no length.
  if (CompareXThenY(a, b) == 0) return CompareXThenY(p, a) == 0;
  // The turn has to be tested first, since PlaceOnLine only makes sense for points on the line.
  // Both ends belong to the segment.
  return Turn(ProjectionXY, a, b, p) == 0 && PlaceOnLine(AxisOfLine(a, b), p, a, b) <= 0;
}

// Rejects p only if it is strictly beyond all three corners on one side. With corners at x = 1, 2,
// 5, a p at 5 gives 1, 1, 0 and is kept, so the border counts as inside.
template <class P>
bool IsInBox(const P& p, const P& a, const P& b, const P& c) {
  for (const Axis axis : {X, Y}) {
    const int side = Compare(axis, p, a);
    if (side != 0 && Compare(axis, p, b) == side && Compare(axis, p, c) == side) return false;
  }
  return true;
}

// Multiplying by the turn of the triangle makes both windings work, but needs a triangle with an
// area in x and y: with a turn of 0 the outside test never fires. Edge k begins at corner k. In
// the order 2, 0, 1, a point at a or c is reported on edge 2 and one at b on edge 0.
template <class P>
int Locate(const P& a, const P& b, const P& c, const P& p, int* edge) {
  const P* const corners[3] = {&a, &b, &c};
  const int turn = Turn(ProjectionXY, a, b, c);
  for (const int k : {2, 0, 1}) {
    const P &from = *corners[k], &to = *corners[(k + 1) % 3];
    const int side = Turn(ProjectionXY, from, to, p);
    if (side * turn < 0) return OutsideTriangle;
    if (side == 0 && PlaceOnLine(AxisOfLine(from, to), p, from, to) <= 0) {
      if (edge) *edge = k;
      return OnTriangleEdge;
    }
  }
  return InsideTriangle;
}

constexpr int Apart = 0, InOnePoint = 1, AlongALine = 2;

/// The segments from `common` to a and to b.
template <class P>
int IntersectAtCommonEnd(const P& a, const P& common, const P& b) {
  // Equal far ends are tested separately, because two equal segments along z shrink to a point in
  // XY, where IsCollinearOverlap returns false.
  return AreEqual(a, b) || IsCollinearOverlap(a, common, b) ? AlongALine : InOnePoint;
}

template <class P>
int IntersectSegments(const P& a1, const P& a2, const P& b1, const P& b2) {
  if (AreEqual(a1, a2)) return IsOnSegment(a1, b1, b2) ? InOnePoint : Apart;
  if (AreEqual(b1, b2)) return IsOnSegment(b1, a1, a2) ? InOnePoint : Apart;
  if (AreEqual(a1, b1)) return IntersectAtCommonEnd(a2, a1, b2);
  if (AreEqual(a1, b2)) return IntersectAtCommonEnd(a2, a1, b1);
  if (AreEqual(a2, b1)) return IntersectAtCommonEnd(a1, a2, b2);
  if (AreEqual(a2, b2)) return IntersectAtCommonEnd(a1, a2, b1);

  const int sideOfA1 = Turn(ProjectionXY, b1, b2, a1);
  // The sum is 0 if a1 and a2 are on opposite sides (1 - 1) or both on the line (0 + 0). A sum
  // such as 1 + 0 gives Apart, so an end that merely touches the other segment does not count.
  if (sideOfA1 + Turn(ProjectionXY, b1, b2, a2) != 0) return Apart;
  if (sideOfA1 != 0)
    return Turn(ProjectionXY, a1, a2, b1) + Turn(ProjectionXY, a1, a2, b2) == 0 ? InOnePoint : Apart;

  const Axis axis = AxisOfLine(a1, a2);
  // Asks whether an end lies strictly inside the other segment; shared ends have been dealt with
  // above. All four tests are needed: with 0 to 3 and 1 to 2, only the ends of the second are
  // inside.
  const bool overlap = PlaceOnLine(axis, a1, b1, b2) < 0 || PlaceOnLine(axis, a2, b1, b2) < 0 ||
                       PlaceOnLine(axis, b1, a1, a2) < 0 || PlaceOnLine(axis, b2, a1, a2) < 0;
  return overlap ? AlongALine : Apart;
}

template <class P>
bool IsLower(const P& a, const P& b) {
  for (const Axis axis : {Z, Y, X})
    if (const int sign = Compare(axis, a, b)) return sign < 0;
  return false;
}

// On a tie the later corner wins, since IsLower is false for equal points: if p0 and p1 coincide
// below p2, the result is 1.
template <class P>
int LowestCorner(const P& p0, const P& p1, const P& p2) {
  if (IsLower(p0, p1)) return IsLower(p0, p2) ? 0 : 2;
  return IsLower(p1, p2) ? 1 : 2;
}

}  // namespace

int ImplicitCompareX(const Handle& a, const Handle& b) { return Compare(X, a, b); }
int ImplicitCompareY(const Handle& a, const Handle& b) { return Compare(Y, a, b); }
int ImplicitCompareZ(const Handle& a, const Handle& b) { return Compare(Z, a, b); }

bool ImplicitArePointsEqual2D(const Handle& a, const Handle& b) { return CompareXThenY(a, b) == 0; }
bool ImplicitArePointsEqual3D(const Handle& a, const Handle& b) { return AreEqual(a, b); }

// Leaves out the coordinate across the plane: 1 compares y and z. A number beyond ZX compares all
// three.
bool ImplicitArePointsEqualProjected(const Handle& a, const Handle& b, unsigned axis) {
  if (axis > ProjectionZX) return AreEqual(a, b);
  const int u = static_cast<int>(axis);
  return Compare(u, a, b) == 0 && Compare((u + 1) % 3, a, b) == 0;
}

bool ImplicitAreCollinear3D(const Handle& a, const Handle& b, const Handle& c) {
  int sign = 0;
  FindProjection(a, b, c, &sign);
  return sign == 0;
}

int CompareXY(const QORMathPoint& a, const QORMathPoint& b) { return CompareXThenY(a, b); }
int ImplicitCompareXY(const Handle& a, const Handle& b) { return CompareXThenY(a, b); }

int OrientationXY(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  return Turn(ProjectionXY, a, b, c);
}
int ImplicitOrientationXY(const Handle& a, const Handle& b, const Handle& c) {
  return Turn(ProjectionXY, a, b, c);
}

int OrientationYZ(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  return Turn(ProjectionYZ, a, b, c);
}
int ImplicitOrientationYZ(const Handle& a, const Handle& b, const Handle& c) {
  return Turn(ProjectionYZ, a, b, c);
}

int OrientationZX(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  return Turn(ProjectionZX, a, b, c);
}
int ImplicitOrientationZX(const Handle& a, const Handle& b, const Handle& c) {
  return Turn(ProjectionZX, a, b, c);
}

int ProjectedOrientation(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, unsigned axis) {
  return Turn(axis, a, b, c);
}
int ImplicitProjectedOrientation(const Handle& a, const Handle& b, const Handle& c, unsigned axis) {
  return Turn(axis, a, b, c);
}

unsigned FindProjectionOrientation(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                                   int* sign) {
  return FindProjection(a, b, c, sign);
}
unsigned ImplicitFindProjectionOrientation(const Handle& a, const Handle& b, const Handle& c, int* sign) {
  return FindProjection(a, b, c, sign);
}

bool IsCollinearOverlap2D(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  return IsCollinearOverlap(a, b, c);
}
bool ImplicitIsCollinearOverlap2D(const Handle& a, const Handle& b, const Handle& c) {
  return IsCollinearOverlap(a, b, c);
}

bool IsPointOnSegment2D(const QORMathPoint& p, const QORMathPoint& a, const QORMathPoint& b) {
  return IsOnSegment(p, a, b);
}
bool ImplicitIsPointOnSegment2D(const Handle& p, const Handle& a, const Handle& b) {
  return IsOnSegment(p, a, b);
}

bool IsInTriangleBox2D(const QORMathPoint& p, const QORMathPoint& a, const QORMathPoint& b,
                       const QORMathPoint& c) {
  return IsInBox(p, a, b, c);
}
bool ImplicitIsInTriangleBox2D(const Handle& p, const Handle& a, const Handle& b, const Handle& c) {
  return IsInBox(p, a, b, c);
}

// The point comes last here, but first in IsPointOnSegment2D and IsInTriangleBox2D. The edge is
// written only for OnTriangleEdge and may be null.
int LocateInTriangle2D(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                       const QORMathPoint& p, int* edge) {
  return Locate(a, b, c, p, edge);
}
int ImplicitLocateInTriangle2D(const Handle& a, const Handle& b, const Handle& c, const Handle& p,
                               int* edge) {
  return Locate(a, b, c, p, edge);
}

int IntersectSegments2D(const QORMathPoint& a1, const QORMathPoint& a2, const QORMathPoint& b1,
                        const QORMathPoint& b2) {
  return IntersectSegments(a1, a2, b1, b2);
}
int ImplicitIntersectSegments2D(const Handle& a1, const Handle& a2, const Handle& b1, const Handle& b2) {
  return IntersectSegments(a1, a2, b1, b2);
}

int LowestCornerZYX(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2) {
  return LowestCorner(p0, p1, p2);
}
int ImplicitLowestCornerZYX(const Handle corners[3]) {
  return LowestCorner(corners[0], corners[1], corners[2]);
}

// Gives the opposite sign to Poly::Exact::Orient3D for the same four points, so the two cannot be
// exchanged without turning the sign.
int ImplicitOrientation3D(const Handle& a, const Handle& b, const Handle& c, const Handle& d) {
  return -Poly::Exact::Orient3D(a.Get(), b.Get(), c.Get(), d.Get());
}

}  // namespace PolyOverlay
