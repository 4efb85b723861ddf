/*
 * Measures extreme distances between elements, finds the closest point of a triangle, and computes
 * angles between lines and planes. Distances come back as squares. TriangleData::Set must run
 * before a triangle is queried, because ClosestPoint relies on its inward vectors and tolerances;
 * SqDistanceMin_PointTriangle then refines what ClosestPoint found. The angle methods find where
 * the two carriers meet and turn each direction towards the given point, so they measure between
 * the sides that hold the points.
 */
#include "QORPolyMathGeoDistanceUtil.h"

#include "DistanceKernels.h"
#include "QORMathConstants.h"
#include "TriangleElements.h"

using namespace DistanceKernels;
using namespace TriangleElements;

namespace {

double Tell(double square, const Points& found, Points* at) {
  if (at) *at = found;
  return square;
}

/// The direction, turned round when the point lies clearly behind the start.
Vector Towards(const Vector& direction, double position, double epsilon) {
  return position < -epsilon ? -direction : direction;
}

}  // namespace

double QORPolyMathGeoDistanceUtil::Min(const Element& a, const Element& b, Points* at) {
  const Closest closest = Between(a, b);
  return Tell(closest.square, closest.at, at);
}

double QORPolyMathGeoDistanceUtil::Max(const Element& a, const Element& b, Points* at) {
  // Starting below 0 lets a pair of coincident corners, with square 0, still be recorded.
  double square = -1;
  Points found;
  for (const Point* p : a.corners)
    for (const Point* q : b.corners)
      if (const double candidate = p->SquareDistanceTo(*q); candidate > square)
        square = candidate, found = {*p, *q};
  return Tell(square, found, at);
}

// Not symmetric: it takes the point of b that is farthest from a. If a is a segment of length 10
// and b one of its ends, the result is 0, but 100 with the two exchanged.
double QORPolyMathGeoDistanceUtil::Max1To2(const Element& a, const Element& b, Points* at) {
  // The distance to a convex element is convex: the farthest point is a corner.
  Closest farthest{-1, {}};
  for (const Point* q : b.corners)
    if (const Closest closest = Between(a, *q); closest.square > farthest.square) farthest = closest;
  return Tell(farthest.square, farthest.at, at);
}

void QORPolyMathGeoDistanceUtil::TriangleData::Set(const Point& p0, const Point& p1, const Point& p2) {
  corners[0] = p0, corners[1] = p1, corners[2] = p2;
  for (int k = 0; k < 3; ++k) edges[k] = corners[Next(k)] - corners[k];
  normal = QORPolyComputeTriangleNormal(p0, p1, p2);
  double largest = 0;
  for (const Point& p : corners) largest = std::max({largest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  for (int k = 0; k < 3; ++k) {
    // Lies in the plane, square to the edge: normal (0, 0, 1) and edge (1, 0, 0) give (0, 1, 0),
    // the inner side of a counterclockwise triangle.
    inwards[k] = normal ^ edges[k];
    // The tolerance grows with the coordinates, as their rounding does, and with the edge length,
    // as the product it is compared to does.
    onEdge[k] = 4 * QOREpsg * largest * edges[k].Norm();
  }
}

QORPolyMathGeoDistanceUtil::TrianglePoint QORPolyMathGeoDistanceUtil::ClosestPoint(
    const Point& p, const TriangleData& triangle) {
  const Point(&corners)[3] = triangle.corners;
  bool isWithin[3];
  for (int k = 0; k < 3; ++k) isWithin[k] = triangle.inwards[k] * (p - corners[k]) > triangle.onEdge[k];
  if (isWithin[0] && isWithin[1] && isWithin[2]) {
    if (const auto foot = FootInside(p, {corners, corners + 1, corners + 2})) return *foot;
    std::fill_n(isWithin, 3, false);  // on some edge, up to rounding
  }

  // The closest point lies on one of the edges that have p outside; a flat triangle has it outside all.
  TrianglePoint closest{corners[0], {1, 0, 0}, 1};
  double square = Infinite;
  for (int k = 0; k < 3; ++k) {
    if (isWithin[k]) continue;
    const Linear edge(corners[k], corners[Next(k)]);
    const double t = edge.ClosestTo(p);
    const Point candidate = edge.At(t);
    const double candidateSquare = p.SquareDistanceTo(candidate);
    if (!(candidateSquare < square)) continue;
    square = candidateSquare;
    // The bits name the corners that carry weight: for k = 2, t = 0.5 gives 4 | 1 = 5, while t = 0
    // gives 4 alone.
    closest = {candidate, {0, 0, 0}, (t < 1 ? 1 << k : 0) | (t > 0 ? 1 << Next(k) : 0)};
    closest.weights[k] = 1 - t, closest.weights[Next(k)] = t;
  }
  return closest;
}

// With a positive snap, a point inside may move to an edge and then on to a corner, by at most
// snap each time. The result is measured to the moved point, so it can exceed the true minimum.
double QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(const Point& p, const TriangleData& triangle,
                                                               Point& closest, int& place, double snap) {
  TrianglePoint found = ClosestPoint(p, triangle);
  if (snap > 0 && found.corners == 0) {
    double nearest = snap * snap;
    const Point inside = found.point;
    for (int k = 0; k < 3; ++k) {
      const Linear edge(triangle.corners[k], triangle.corners[Next(k)]);
      const Point onEdge = edge.At(edge.ClosestTo(inside));
      if (const double square = inside.SquareDistanceTo(onEdge); square <= nearest)
        nearest = square, found.point = onEdge, found.corners = 1 << k | 1 << Next(k);
    }
  }
  // Has to follow the edge step: a point that landed on the end of an edge carries two bits until
  // this reduces them to one corner.
  if (snap > 0 && found.corners != 0) {
    double nearest = snap * snap;
    const Point onEdge = found.point;
    for (int k = 0; k < 3; ++k)
      if (const double square = onEdge.SquareDistanceTo(triangle.corners[k]); square <= nearest)
        nearest = square, found.point = triangle.corners[k], found.corners = 1 << k;
  }
  closest = found.point, place = found.corners;
  return p.SquareDistanceTo(closest);
}

double QORPolyMathGeoDistanceUtil::SqDistanceMax_BoxBox(const QORMathBox& a, const QORMathBox& b) {
  // On each axis the farthest pair is a high side against a low side. For [0, 10] and [4, 5] these
  // give 5 and 6, so 6 counts.
  const Vector up = b.GetHigh() - a.GetLow(), down = a.GetHigh() - b.GetLow();
  return Vector(std::max(up.x, down.x), std::max(up.y, down.y), std::max(up.z, down.z)).SquareNorm();
}

double QORPolyMathGeoDistanceUtil::Angle_LineLine(const Point& p, const Vector& pDirection, const Point& q,
                                                  const Vector& qDirection, double directionEpsilon,
                                                  double distanceEpsilon) {
  const Vector u = pDirection.Normalized(), v = qDirection.Normalized();
  if ((u ^ v).Norm() <= directionEpsilon) return 0;
  // With unit directions, s and t are lengths from p and q to the meeting point, comparable to
  // distanceEpsilon. For p = (2, 0, 0) with u = (-1, 0, 0) and a meeting point at the origin, s =
  // 2, so u is turned to point at p.
  const auto [s, t] =
      ClosestParameters(Linear(p, p + u, -Infinite, Infinite), Linear(q, q + v, -Infinite, Infinite));
  return Towards(u, -s, distanceEpsilon).GetAngleTo(Towards(v, -t, distanceEpsilon));
}

double QORPolyMathGeoDistanceUtil::Angle_LinePlane(const Point& p, const Vector& direction, const Point& q,
                                                   const Vector& normal, double directionEpsilon,
                                                   double distanceEpsilon) {
  const Vector u = direction.Normalized(), n = normal.Normalized();
  // Also keeps the division below away from 0.
  if (std::abs(u * n) <= directionEpsilon) return 0;
  const double wayToPlane = n * (q - p) / (n * u);
  const Vector side = Towards(u, -wayToPlane, distanceEpsilon);
  const Vector inPlane = (side - n * (side * n)).Normalized();
  // The line is perpendicular to the plane, so its projection has no direction.
  if (inPlane == Vector()) return QORPIBY2;
  // The side of the plane that holds q decides, so the angle may be obtuse: a line rising at 45
  // degrees gives 135 when q lies on the other side.
  return side.GetAngleTo(Towards(inPlane, (q - (p + u * wayToPlane)) * inPlane, distanceEpsilon));
}

double QORPolyMathGeoDistanceUtil::Angle_PlanePlane(const Point& p, const Vector& pNormal, const Point& q,
                                                    const Vector& qNormal, double directionEpsilon,
                                                    double distanceEpsilon) {
  const Vector m = pNormal.Normalized(), n = qNormal.Normalized(), common = m ^ n;
  if (common.Norm() <= directionEpsilon) return 0;
  // Within each plane, across the common line.
  const Vector inFirst = (m ^ common).Normalized(), inSecond = (n ^ common).Normalized();
  // The way from p, within the first plane, to the second one. The divisor vanishes only for
  // parallel planes, which have returned already.
  const double wayToLine = n * (q - p) / (n * inFirst);
  const Point onLine = p + inFirst * wayToLine;
  return Towards(inFirst, -wayToLine, distanceEpsilon)
      .GetAngleTo(Towards(inSecond, (q - onLine) * inSecond, distanceEpsilon));
}
