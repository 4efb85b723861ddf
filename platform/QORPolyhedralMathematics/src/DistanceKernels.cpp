/*
 * Finds the closest points of two elements and their squared distance. The last `Between` puts the
 * two in order of kind and hands them to the overload for that pair; triangles are mostly broken
 * down into edges, whose distances end in `ClosestParameters`, and into corners, which go to
 * `FootInside`. Elements found to meet return early with one common point and a square of exactly
 * zero; otherwise a `Closest` collects candidates and keeps the smallest. Apart from one constant
 * arithmetic object there is no shared state.
 */
#include "DistanceKernels.h"

#include "QORPolyConstruction.h"
#include "QORPolyTriangleIntersector.h"
#include "QORPolyTriangleSegmentIntersector.h"
#include "TriangleElements.h"

using namespace TriangleElements;

namespace DistanceKernels {

std::pair<double, double> ClosestParameters(const Linear& a, const Linear& b) {
  const Vector cross = a.direction ^ b.direction;
  const bool areParallel = AreParallel(cross, a.direction, b.direction);
  double s = a.Clamp(0.0);
  if (!areParallel) s = a.Clamp(((b.start - a.start) ^ b.direction) * cross / cross.SquareNorm());
  const double t = b.ClosestTo(a.At(s));
  // The limits of b may have moved t, so s must follow. For parallel segments covering 0 to 1 and
  // 3 to 4 on one axis, s starts at 0, t is clamped to 0, and s then becomes 1.
  if (areParallel || t == b.low || t == b.high) s = a.ClosestTo(b.At(t));
  return {s, t};
}

std::optional<Util::TrianglePoint> FootInside(const Point& p, Corners triangle) {
  // First along the base, then what is left along the height. The weights in a thin triangle are mostly
  // rounding, but in this way their errors make up for each other, and the point is right.
  const Point& origin = *triangle[0];
  const Vector base = *triangle[1] - origin, side = *triangle[2] - origin, way = p - origin;
  const double scale = 1 / base.SquareNorm(), sideAlong = side * base * scale, wayAlong = way * base * scale;
  const Vector height = side - base * sideAlong;
  // With corners (0,0,0), (4,0,0), (2,4,0) and p = (2,2,5), both shares along the base are 0.5, so
  // third = 8/16 = 0.5, second = 0.25, first = 0.25, and the foot is (2,2,0).
  const double third = (way - base * wayAlong) * height / height.SquareNorm();
  const double second = wayAlong - third * sideAlong, first = 1 - second - third;
  // Written as a negation so that the NaN from a base or height of zero length is refused too.
  if (!(first > 0 && second > 0 && third > 0)) return std::nullopt;
  return Util::TrianglePoint{origin + (base * second + side * third), {first, second, third}, 0};
}

namespace {

Closest Between(const Linear& a, const Linear& b) {
  const auto [s, t] = ClosestParameters(a, b);
  Closest closest;
  closest.Take(a.At(s), b.At(t));
  return closest;
}

Closest Between(const Linear& a, const Plane& b) {
  const double start = b.Height(a.start), slope = b.normal * a.direction;
  const bool isParallel = std::abs(slope) <= ParallelSine * b.normal.Norm() * a.direction.Norm();
  // Start height 6 and slope -4 cross at t = 1.5, so a segment is clamped to its end at height 2.
  // A parallel element, or a point, has no usable quotient and takes its start.
  const Point p = a.At(isParallel ? a.Clamp(0.0) : a.Clamp(-start / slope));
  if (!isParallel && -start / slope >= a.low && -start / slope <= a.high) return Closest::Common(p);
  Closest closest;
  closest.Take(p, b.Foot(p));
  return closest;
}

Closest Between(const Plane& a, const Plane& b) {
  const Vector cross = a.normal ^ b.normal;
  const Point onA = a.Foot({0, 0, 0});
  if (!AreParallel(cross, a.normal, b.normal)) {
    const Vector way = cross ^ a.normal;  // within the first plane, towards the second
    // `b.normal * way` equals the square of `cross`, so it cannot vanish here. The step stays in
    // the first plane and brings the height over the second to zero.
    return Closest::Common(onA - way * (b.Height(onA) / (b.normal * way)));
  }
  Closest closest;
  closest.Take(onA, b.Foot(onA));
  return closest;
}

const QORPolyExactArithmetic& Arithmetic() {
  static const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  return arithmetic;
}

/// Coordinates of a point in which two triangles meet.
Point Construct(const QORPolyIntersectionPoint& point, Corners a, Corners b) {
  const int onA = point.GetNumber(0), onB = point.GetNumber(1);
  const Point &a0 = *a[onA], &a1 = *a[Next(onA)], &b0 = *b[onB], &b1 = *b[Next(onB)];
  // Corners come first: their coordinates are copied without rounding, and what remains is an edge
  // through an inside or two crossing edges.
  if (point.GetKind(0) == QORPolyIntersectionPoint::Corner) return a0;
  if (point.GetKind(1) == QORPolyIntersectionPoint::Corner) return b0;
  Point crossing;
  if (point.GetKind(0) == QORPolyIntersectionPoint::Inside)
    QORPolyConstruction::ConstructIntersection(b0, b1, *a[0], *a[1], *a[2], crossing);
  else if (point.GetKind(1) == QORPolyIntersectionPoint::Inside)
    QORPolyConstruction::ConstructIntersection(a0, a1, *b[0], *b[1], *b[2], crossing);
  else
    QORPolyConstruction::ConstructIntersection(a0, a1, b0, b1, crossing);
  return crossing;
}

/// Where a segment, half-line or line meets a triangle. Of the last two only a passage through its inside
/// counts.
std::optional<Point> Passage(const Linear& a, Corners triangle) {
  if (a.IsBounded()) {
    QORPolyTriangleSegmentIntersector intersector(Arithmetic());
    if (intersector.Intersect(*triangle[0], *triangle[1], *triangle[2], a.start, a.end) == 0)
      return std::nullopt;
    int count;
    // The segment poses as a triangle whose edge 0 runs from start to end; the third corner only
    // fills the array. Of two points the first will do, since both have distance zero.
    return Construct(*intersector.GetIntersectionPoints(count), triangle, {&a.start, &a.end, &a.end});
  }
  const Vector normal = NormalOf(triangle);
  const double slope = normal * a.direction, t = normal * (*triangle[0] - a.start) / slope;
  // A slope of zero makes t infinite or NaN, but the first test refuses it before t is used.
  if (!(std::abs(slope) > ParallelSine * a.direction.Norm() && t >= a.low)) return std::nullopt;
  const auto foot = FootInside(a.At(t), triangle);
  return foot ? std::optional(foot->point) : std::nullopt;
}

Closest Between(const Linear& a, Corners triangle) {
  if (a.start == a.end) {
    if (const auto foot = FootInside(a.start, triangle))
      return {a.start.SquareDistanceTo(foot->point), {a.start, foot->point}};
  } else if (const auto passage = Passage(a, triangle)) {
    return Closest::Common(*passage);
  }

  Closest closest;
  for (int k = 0; k < 3; ++k) closest.Take(Between(a, Linear(*triangle[k], *triangle[Next(k)])));
  // A line is left out because its start is no end, and a point because its foot was tried above.
  if (a.low == 0 && a.start != a.end)
    a.ForEachEnd([&](double t) {
      if (const auto foot = FootInside(a.At(t), triangle)) closest.Take(a.At(t), foot->point);
    });
  return closest;
}

Closest Between(Corners a, Corners b) {
  QORPolyTriangleIntersector intersector(Arithmetic());
  const int result = intersector.Intersect(*a[0], *a[1], *a[2], *b[0], *b[1], *b[2]);
  if (result > 0) {
    int count;
    return Closest::Common(Construct(*intersector.GetIntersectionPoints(count), a, b));
  }

  Closest closest;
  if (result == QORPolyTriangleIntersector::Degenerate) {  // a flat triangle is no more than its edges
    // Either triangle may be the flat one, so the edges of both are tried; `Swapped` puts the
    // point on a first again.
    for (int k = 0; k < 3; ++k) {
      closest.Take(Between(Linear(*a[k], *a[Next(k)]), b));
      closest.Take(Between(Linear(*b[k], *b[Next(k)]), a).Swapped());
    }
    return closest;
  }
  // Triangles that do not meet are closest either at two edges or at a corner above the other's
  // inside: nine pairs and six feet.
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) closest.Take(Between(Linear(*a[i], *a[Next(i)]), Linear(*b[j], *b[Next(j)])));
  for (int k = 0; k < 3; ++k) {
    if (const auto foot = FootInside(*a[k], b)) closest.Take(*a[k], foot->point);
    if (const auto foot = FootInside(*b[k], a)) closest.Take(foot->point, *b[k]);
  }
  return closest;
}

Closest Between(Corners triangle, const Plane& b) {
  Closest closest;
  // The height over a plane changes linearly across a triangle, so its smallest size, or a
  // crossing, is also found on an edge.
  for (int k = 0; k < 3; ++k) closest.Take(Between(Linear(*triangle[k], *triangle[Next(k)]), b));
  return closest;
}

}  // namespace

Closest Between(const Element& a, const Element& b) {
  // The cases below rely on straight kinds being numbered below the triangle and the triangle
  // below the plane. The swap happens at most once, and `Swapped` gives the points back in the
  // caller's order.
  if (a.kind > b.kind) return Between(b, a).Swapped();
  if (b.kind == Element::IsPlane) {
    if (a.kind == Element::IsPlane) return Between(Plane(a), Plane(b));
    return a.kind == Element::IsTriangle ? Between(a.corners, Plane(b)) : Between(Linear(a), Plane(b));
  }
  if (b.kind == Element::IsTriangle)
    return a.kind == Element::IsTriangle ? Between(a.corners, b.corners) : Between(Linear(a), b.corners);
  return Between(Linear(a), Linear(b));
}

}  // namespace DistanceKernels
