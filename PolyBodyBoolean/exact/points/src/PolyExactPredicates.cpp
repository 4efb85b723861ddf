#include "PolyExactPredicates.h"

#include <algorithm>
#include <span>
#include <utility>

#include "QORExpShewchuk.h"

namespace Poly::Exact {

namespace {

const QORMathPoint& PositionOf(const Point& point) {
  return static_cast<const UncachedExplicitPoint&>(point).GetPosition();
}

/// Counter-clockwise in the plane of the axes u and v.
template <int u, int v>
int Orient2D(const Point& a, const Point& b, const Point& c) {
  if (a.IsExplicit() && b.IsExplicit() && c.IsExplicit()) {
    const QORMathPoint &p = PositionOf(a), &q = PositionOf(b), &r = PositionOf(c);
    const double flat[3][2] = {{p[u], p[v]}, {q[u], q[v]}, {r[u], r[v]}};
    return static_cast<int>(QORExpShewchuk::orient2d(flat[0], flat[1], flat[2], flat[2]));
  }
  if (&a == &b || &b == &c || &c == &a) return 0;
  // Differences against an explicit point keep the exact numbers short; turning the three changes nothing.
  if (!c.IsExplicit() && a.IsExplicit()) return Orient2D<u, v>(b, c, a);
  if (!c.IsExplicit() && b.IsExplicit()) return Orient2D<u, v>(c, a, b);
  return SignOf([](const auto& p, const auto& q,
                   const auto& r) { return (p[u] - r[u]) * (q[v] - r[v]) - (p[v] - r[v]) * (q[u] - r[u]); },
                a, b, c);
}

/// Pieces of one triangle lie in its plane, which exact numbers would find out again at great cost.
bool AreDefinedInOnePlane(std::span<const Point* const> points) {
  return std::ranges::any_of(points[0]->GetPlanes(), [points](const Point::Plane& plane) {
    return std::ranges::all_of(points.subspan(1),
                               [&plane](const Point* point) { return point->IsDefinedIn(plane); });
  });
}

}  // namespace

int CompareAlongAxis(int axis, const Point& a, const Point& b) {
  if (a.IsExplicit() && b.IsExplicit()) {
    const double p = PositionOf(a)[axis], q = PositionOf(b)[axis];
    return (p > q) - (p < q);
  }
  if (&a == &b) return 0;
  return SignOf([axis](const auto& p, const auto& q) { return p[axis] - q[axis]; }, a, b);
}

int Compare(const Point& a, const Point& b) {
  for (int axis = 0; axis < 3; ++axis)
    if (const int sign = CompareAlongAxis(axis, a, b)) return sign;
  return 0;
}

int Orient2DXY(const Point& a, const Point& b, const Point& c) { return Orient2D<0, 1>(a, b, c); }
int Orient2DXZ(const Point& a, const Point& b, const Point& c) { return Orient2D<0, 2>(a, b, c); }
int Orient2DYZ(const Point& a, const Point& b, const Point& c) { return Orient2D<1, 2>(a, b, c); }

int Orient3D(const Point& a, const Point& b, const Point& c, const Point& d) {
  if (a.IsExplicit() && b.IsExplicit() && c.IsExplicit() && d.IsExplicit()) {
    const double* last = PositionOf(d).data();
    return static_cast<int>(QORExpShewchuk::orient3d(PositionOf(a).data(), PositionOf(b).data(),
                                                     PositionOf(c).data(), last, last, last));
  }
  if (&a == &b || &b == &c || &c == &a || &a == &d || &b == &d || &c == &d) return 0;
  // With implicit points first and explicit ones last, most exact numbers stay short: differences are taken
  // against the last point, and the long row enters each product once. Swapping two points turns the sign.
  const Point* points[] = {&a, &b, &c, &d};
  int sign = 1;
  for (int first = 0, last = 3; first < last;) {
    if (!points[first]->IsExplicit()) {
      ++first;
    } else if (points[last]->IsExplicit()) {
      --last;
    } else {
      std::swap(points[first], points[last]);
      sign = -sign;
    }
  }
  const auto determinant = [](const auto& p, const auto& q, const auto& r, const auto& s) {
    const auto qx = q[0] - s[0], qy = q[1] - s[1], qz = q[2] - s[2];
    const auto rx = r[0] - s[0], ry = r[1] - s[1], rz = r[2] - s[2];
    return (p[0] - s[0]) * (qy * rz - qz * ry) + (p[1] - s[1]) * (qz * rx - qx * rz) +
           (p[2] - s[2]) * (qx * ry - qy * rx);
  };
  const auto& [p, q, r, s] = points;
  const int bounded = BoundedSignOf(determinant, *p, *q, *r, *s);
  if (bounded != -2) return sign * bounded;
  return AreDefinedInOnePlane(points) ? 0 : sign * FractionSignOf(determinant, *p, *q, *r, *s);
}

}  // namespace Poly::Exact
