#include "DistanceKernels.h"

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
  if (areParallel || t == b.low || t == b.high) s = a.ClosestTo(b.At(t));
  return {s, t};
}

bool FootInside(const Point& p, Corners triangle, const Vector& normal, Point& foot) {
  double weights[3], sum = 0;
  for (int k = 0; k < 3; ++k) {
    const double weight = (normal ^ (*triangle[Next(k)] - *triangle[k])) * (p - *triangle[k]);
    if (!(weight > 0)) return false;
    weights[Previous(k)] = weight, sum += weight;
  }
  foot = *triangle[0] * (weights[0] / sum) + *triangle[1] * (weights[1] / sum) +
         *triangle[2] * (weights[2] / sum);
  return true;
}

namespace {

Closest Between(const Linear& a, const Linear& b) {
  const auto [s, t] = ClosestParameters(a, b);
  Closest closest;
  closest.Take(a.At(s), b.At(t));
  return closest;
}

/// Where the line through p and q passes a plane, from the heights of the two.
Point Crossing(const Point& p, double heightP, const Point& q, double heightQ) {
  const double way = heightP - heightQ;
  return way == 0 ? p : p + (q - p) * std::clamp(heightP / way, 0.0, 1.0);
}

Closest Between(const Linear& a, const Plane& b) {
  const double start = b.Height(a.start), slope = b.normal * a.direction;
  const bool isParallel = std::abs(slope) <= ParallelSine * b.normal.Norm() * a.direction.Norm();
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

/// Coordinates of a point that lies on an edge of `edges` and inside the triangle.
Point CrossingOfEdge(Corners edges, int k, Corners triangle) {
  const Vector normal = (*triangle[1] - *triangle[0]) ^ (*triangle[2] - *triangle[0]);
  const Point &p = *edges[k], &q = *edges[Next(k)];
  return Crossing(p, normal * (p - *triangle[0]), q, normal * (q - *triangle[0]));
}

Point Construct(const QORPolyIntersectionPoint& point, Corners a, Corners b) {
  const int onA = point.GetNumber(0), onB = point.GetNumber(1);
  if (point.GetKind(0) == QORPolyIntersectionPoint::Corner) return *a[onA];
  if (point.GetKind(1) == QORPolyIntersectionPoint::Corner) return *b[onB];
  if (point.GetKind(0) == QORPolyIntersectionPoint::Inside) return CrossingOfEdge(b, onB, a);
  if (point.GetKind(1) == QORPolyIntersectionPoint::Inside) return CrossingOfEdge(a, onA, b);
  const Linear edge(*a[onA], *a[Next(onA)]);
  return edge.At(ClosestParameters(edge, Linear(*b[onB], *b[Next(onB)])).first);
}

Closest Between(const Linear& a, Corners triangle) {
  const Vector normal = (*triangle[1] - *triangle[0]) ^ (*triangle[2] - *triangle[0]);
  if (a.start == a.end) {
    if (Point foot; FootInside(a.start, triangle, normal, foot))
      return {a.start.SquareDistanceTo(foot), {a.start, foot}};
  } else if (a.IsBounded()) {
    QORPolyTriangleSegmentIntersector intersector(Arithmetic());
    if (intersector.Intersect(*triangle[0], *triangle[1], *triangle[2], a.start, a.end) > 0) {
      int count;
      const Point* const ends[3] = {&a.start, &a.end, &a.end};
      return Closest::Common(Construct(*intersector.GetIntersectionPoints(count), triangle, ends));
    }
  } else if (const double slope = normal * a.direction;
             std::abs(slope) > ParallelSine * normal.Norm() * a.direction.Norm()) {
    const double t = normal * (*triangle[0] - a.start) / slope;
    Point foot;
    if (t >= a.low && FootInside(a.At(t), triangle, normal, foot)) return Closest::Common(foot);
  }

  Closest closest;
  for (int k = 0; k < 3; ++k) closest.Take(Between(a, Linear(*triangle[k], *triangle[Next(k)])));
  a.ForEachEnd([&](double t) {
    Point foot;
    if (a.low == 0 && FootInside(a.At(t), triangle, normal, foot)) closest.Take(a.At(t), foot);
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
    for (int k = 0; k < 3; ++k) {
      closest.Take(Between(Linear(*a[k], *a[Next(k)]), b));
      closest.Take(Between(Linear(*b[k], *b[Next(k)]), a).Swapped());
    }
    return closest;
  }
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) closest.Take(Between(Linear(*a[i], *a[Next(i)]), Linear(*b[j], *b[Next(j)])));
  const Vector normalA = (*a[1] - *a[0]) ^ (*a[2] - *a[0]), normalB = (*b[1] - *b[0]) ^ (*b[2] - *b[0]);
  Point foot;
  for (int k = 0; k < 3; ++k) {
    if (FootInside(*a[k], b, normalB, foot)) closest.Take(*a[k], foot);
    if (FootInside(*b[k], a, normalA, foot)) closest.Take(foot, *b[k]);
  }
  return closest;
}

Closest Between(Corners triangle, const Plane& b) {
  Closest closest;
  for (int k = 0; k < 3; ++k) closest.Take(Between(Linear(*triangle[k], *triangle[Next(k)]), b));
  return closest;
}

}  // namespace

Closest Between(const Element& a, const Element& b) {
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
