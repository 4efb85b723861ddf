/*
 * Decides how two arcs of great circles around a centre meet, from the signs of orientation
 * predicates alone. The points stand for directions, so their distances from the centre do not
 * matter. Degenerate arcs are sorted out first, then arcs on one circle, and the rest is read from
 * four signs. The ends that touch are left in a shared member, which has a meaning only after the
 * result Touching.
 */
#include "QORPolyGeodesicIntersector.h"

#include "PolyOverlayPredicates.h"

using PolyOverlay::ImplicitOrientation3D;

bool QORPolyGeodesicIntersector::ArePointsAndOriginColinear(const Point& p, const Point& q) const {
  return PolyOverlay::ImplicitAreCollinear3D(_centre, p, q);
}

bool QORPolyGeodesicIntersector::ArePointsOnOppositeSides(const Point& p, const Point& q) const {
  using namespace PolyOverlay;
  // Expects p, q and the centre on one line. The first axis on which p differs from the centre
  // then decides: offsets (0, 2, 0) and (0, -1, 0) are told apart by Y.
  for (const auto compare : {ImplicitCompareX, ImplicitCompareY, ImplicitCompareZ})
    if (const int side = compare(p, _centre)) return side * compare(q, _centre) < 0;
  return false;
}

QORPolyGeodesicIntersector::Result QORPolyGeodesicIntersector::Intersect(const Point& r, const Point& q,
                                                                         const Point& a, const Point& b) {
  // The sides of each arc's great circle on which the ends of the other lie.
  const int sideOfA = ImplicitOrientation3D(_centre, r, q, a);
  const int sideOfB = ImplicitOrientation3D(_centre, r, q, b);
  const int sideOfR = ImplicitOrientation3D(_centre, a, b, r);
  const int sideOfQ = ImplicitOrientation3D(_centre, a, b, q);
  // An arc without a circle gives the side 0 for every point, so it must be found before the test
  // for a common circle.
  if (sideOfA == 0 && sideOfB == 0 && ArePointsAndOriginColinear(r, q)) return FirstArcDegenerate;
  if (sideOfR == 0 && sideOfQ == 0 && ArePointsAndOriginColinear(a, b)) return SecondArcDegenerate;
  if (sideOfA == 0 && sideOfB == 0) return IntersectOnOneCircle(r, q, a, b);
  // Turning a and b into their opposites flips the first two signs but not the last two. That is
  // how the senses compared next tell the same direction from the opposite one.
  if (sideOfA == sideOfB || sideOfR == sideOfQ) return Apart;

  // Each arc reaches the other's circle. The circles meet in two opposite directions, and the arcs reach the
  // same one if they pass in opposite senses.
  if ((sideOfB > sideOfA) != (sideOfR > sideOfQ)) return Apart;
  const auto endOnCircle = [](int first, int second) {
    return first == 0 ? 0 : second == 0 ? 1 : Touch::NoEnd;
  };
  _touch = {endOnCircle(sideOfR, sideOfQ), endOnCircle(sideOfA, sideOfB)};
  return _touch.endOfFirst == Touch::NoEnd && _touch.endOfSecond == Touch::NoEnd ? Crossing : Touching;
}

QORPolyGeodesicIntersector::Result QORPolyGeodesicIntersector::IntersectOnOneCircle(const Point& r,
                                                                                    const Point& q,
                                                                                    const Point& a,
                                                                                    const Point& b) {
  // The projection may reverse the turns, but they are only compared with each other or with 0.
  const unsigned plane = PolyOverlay::ImplicitFindProjectionOrientation(_centre, r, q);
  const auto turn = [&](const Point& from, const Point& to) {
    return PolyOverlay::ImplicitProjectedOrientation(_centre, from, to, plane);
  };
  const auto isInside = [&](const Point& p, const Point& from, const Point& to) {
    const int sense = turn(from, to);
    return turn(from, p) == sense && turn(p, to) == sense;
  };
  // Both arcs are tried, as one that contains the other has no end inside it.
  if (isInside(a, r, q) || isInside(b, r, q) || isInside(r, a, b) || isInside(q, a, b)) return Crossing;

  const Point* const first[2] = {&r, &q};
  const Point* const second[2] = {&a, &b};
  int nbCommonEnds = 0;
  for (int i = 0; i < 2; ++i) {
    for (int j = 0; j < 2; ++j) {
      // A turn of 0 also occurs for opposite directions, which are no common end.
      if (turn(*first[i], *second[j]) != 0 || ArePointsOnOppositeSides(*first[i], *second[j])) continue;
      _touch = {i, j};
      ++nbCommonEnds;
    }
  }
  if (nbCommonEnds == 0) return Apart;
  // Equal arcs have no end strictly inside each other, but two in common, and so overlap.
  return nbCommonEnds == 1 ? Touching : Crossing;
}
