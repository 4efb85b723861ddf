#include "PolyOverlaySharedVertexTriangleIntersector.h"

#include <utility>

#include "PolyOverlayPredicates.h"

// The planes of two triangles that are not coplanar cross in a line through O. Each triangle cuts a segment
// out of that line, and O is an end of both. So the triangles meet only at O when the segments leave it in
// opposite directions; otherwise they have the shorter segment in common.

namespace PolyOverlay {

namespace {

/// Lists the corners so that the first is alone on its side of the other plane, and keeps their cyclic order.
/// O has the side 0, and the other two are not both 0, nor both on one side.
void PermuteOrientations(const int sides[3], int order[3]) {
  const int alone = sides[1] != 0 ? 1 : 2;
  for (int i = 0; i < 3; ++i) order[i] = (alone + i) % 3;
}

}  // namespace

int SharedVertexTriangleIntersector::Intersect(const QORPolyOverlayExactPoint& a1,
                                               const QORPolyOverlayExactPoint& a2,
                                               const QORPolyOverlayExactPoint& b1,
                                               const QORPolyOverlayExactPoint& b2) {
  _contacts[0] = _contacts[1] = Contact();
  const Triangle a{
      {&_shared, &a1, &a2},
      {0, ImplicitOrientation3D(_shared, b1, b2, a1), ImplicitOrientation3D(_shared, b1, b2, a2)}};
  if (a.sides[1] != 0 && a.sides[1] == a.sides[2]) return OnlyShared;
  if (a.sides[1] == 0 && a.sides[2] == 0) {
    if (ImplicitAreCollinear3D(a1, a2, _shared)) return ClassifyFlat(a1, a2);
    // A flat triangle has no plane, so all points seem to lie in it.
    if (ImplicitAreCollinear3D(b1, b2, _shared)) return ClassifyFlat(b1, b2);
    return IntersectCoplanar(a1, a2, b1, b2);
  }

  const Triangle b{
      {&_shared, &b1, &b2},
      {0, ImplicitOrientation3D(_shared, a1, a2, b1), ImplicitOrientation3D(_shared, a1, a2, b2)}};
  if (b.sides[1] != 0 && b.sides[1] == b.sides[2]) return OnlyShared;
  if (b.sides[1] == 0 && b.sides[2] == 0) return FlatAcrossPlane;
  return IntersectGeneral(a, b);
}

int SharedVertexTriangleIntersector::IntersectGeneral(const Triangle& a, const Triangle& b) {
  int i[3], j[3];
  PermuteOrientations(a.sides, i);
  PermuteOrientations(b.sides, j);
  // Seen along one direction of the common line, the sides from i0 to i1 and from j0 to j1 now cross it at
  // the lower ends of the two segments, and those to i2 and j2 at the upper ends.
  if (b.sides[j[0]] < 0) std::swap(i[1], i[2]);
  if (a.sides[i[0]] < 0) std::swap(j[1], j[2]);
  const QORPolyOverlayExactPoint &a0 = *a.corners[i[0]], &a1 = *a.corners[i[1]], &a2 = *a.corners[i[2]];
  const QORPolyOverlayExactPoint &b0 = *b.corners[j[0]], &b1 = *b.corners[j[1]], &b2 = *b.corners[j[2]];
  if (ImplicitOrientation3D(a0, a1, b0, b1) >= 0 || ImplicitOrientation3D(a0, a2, b2, b0) >= 0)
    return OnlyShared;

  // One of the two comparisons is that of O with itself, and sets nothing.
  const auto endAt = [this](int triangle, const Triangle& of, int corner) {
    if (of.sides[corner] == 0 && corner != 0) _contacts[triangle] = {AtCorner, corner - 1};
  };
  _contacts[0].kind = _contacts[1].kind = ElsewhereOnTriangle;
  const int first = ImplicitOrientation3D(a0, a2, b1, b0);
  if (first >= 0) endAt(0, a, i[2]);
  if (first <= 0) endAt(1, b, j[1]);
  const int second = ImplicitOrientation3D(a0, a1, b2, b0);
  if (second >= 0) endAt(1, b, j[2]);
  if (second <= 0) endAt(0, a, i[1]);
  return AlongSegment;
}

int SharedVertexTriangleIntersector::IntersectCoplanar(const QORPolyOverlayExactPoint& a1,
                                                       const QORPolyOverlayExactPoint& a2,
                                                       const QORPolyOverlayExactPoint& b1,
                                                       const QORPolyOverlayExactPoint& b2) {
  int sign = 0;
  const unsigned axis = ImplicitFindProjectionOrientation(_shared, a1, a2, &sign);
  // Positive when the turn around O from p to q has the sense of that from a1 to a2.
  const auto turn = [&](const QORPolyOverlayExactPoint& p, const QORPolyOverlayExactPoint& q) {
    return sign * ImplicitProjectedOrientation(_shared, p, q, axis);
  };
  // Whether the direction of p lies in the angle from `from`, which is included, to `to`, which is not.
  const auto isInAngle = [&](const QORPolyOverlayExactPoint& from, const QORPolyOverlayExactPoint& to,
                             const QORPolyOverlayExactPoint& p) {
    return turn(from, p) >= 0 && turn(p, to) > 0;
  };
  const int firstOfB = turn(b1, b2) > 0 ? 0 : 1;
  const QORPolyOverlayExactPoint &from = firstOfB == 0 ? b1 : b2, &to = firstOfB == 0 ? b2 : b1;
  if (isInAngle(a1, a2, from) || isInAngle(from, to, a1)) return CoplanarOverlap;

  if (turn(a2, from) == 0 && turn(a1, from) > 0) {
    _contacts[0] = {AtCorner, 1};
    _contacts[1] = {AtCorner, firstOfB};
    return AlongSegment;
  }
  if (turn(a1, to) == 0 && turn(to, a2) > 0) {
    _contacts[0] = {AtCorner, 0};
    _contacts[1] = {AtCorner, 1 - firstOfB};
    return AlongSegment;
  }
  return OnlyShared;
}

bool SharedVertexTriangleIntersector::PassesThroughSharedVertex(const QORPolyOverlayExactPoint& p,
                                                                const QORPolyOverlayExactPoint& q) const {
  return ImplicitAreCollinear3D(p, q, _shared) && AreOnOppositeSides(p, q);
}

bool SharedVertexTriangleIntersector::AreOnOppositeSides(const QORPolyOverlayExactPoint& p,
                                                         const QORPolyOverlayExactPoint& q) const {
  for (const auto compare : {ImplicitCompareZ, ImplicitCompareY, ImplicitCompareX})
    if (const int side = compare(p, _shared); side != 0) return compare(q, _shared) == -side;
  return false;
}

}  // namespace PolyOverlay
