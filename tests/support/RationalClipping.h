#pragma once

#include <gmpxx.h>

#include <algorithm>
#include <array>
#include <vector>

#include "QORMathPoint.h"

/// Intersections by clipping polygons in rational numbers: slow, simple and without rounding.
namespace rational {

struct Vector {
  mpq_class x, y, z;
  Vector() = default;
  Vector(mpq_class x_, mpq_class y_, mpq_class z_) : x(std::move(x_)), y(std::move(y_)), z(std::move(z_)) {}
  explicit Vector(const QORMathPoint& p) : x(p.x), y(p.y), z(p.z) {}
  bool operator==(const Vector& v) const { return x == v.x && y == v.y && z == v.z; }
  Vector operator+(const Vector& v) const { return {x + v.x, y + v.y, z + v.z}; }
  Vector operator-(const Vector& v) const { return {x - v.x, y - v.y, z - v.z}; }
  Vector operator*(const mpq_class& f) const { return {x * f, y * f, z * f}; }
  mpq_class operator*(const Vector& v) const { return x * v.x + y * v.y + z * v.z; }
  Vector operator^(const Vector& v) const {
    return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
  }
};

using Polygon = std::vector<Vector>;

struct HalfSpace {
  Vector inwards, origin;
  mpq_class Height(const Vector& p) const { return inwards * (p - origin); }
};

struct Triangle {
  std::array<Vector, 3> corners;
  Vector normal;
  std::array<HalfSpace, 3> edges;

  explicit Triangle(const QORMathPoint p[3]) : corners{Vector(p[0]), Vector(p[1]), Vector(p[2])} {
    normal = (corners[1] - corners[0]) ^ (corners[2] - corners[0]);
    for (int k = 0; k < 3; ++k) edges[k] = {normal ^ (corners[(k + 1) % 3] - corners[k]), corners[k]};
  }
  bool IsFlat() const { return normal == Vector(0, 0, 0); }
  /// True when the plane has all points strictly on one side.
  template <class Points>
  bool HasOnOneSide(const Points& points) const {
    const auto side = [&](const Vector& p) { return sgn(normal * (p - corners[0])); };
    const int first = side(points[0]);
    return first != 0 && std::all_of(points.begin(), points.end(), [&](auto& p) { return side(p) == first; });
  }
  /// Bit k for each edge k that holds a point of the triangle.
  int EdgesThrough(const Vector& p) const {
    int bits = 0;
    for (int k = 0; k < 3; ++k)
      if (edges[k].Height(p) == 0) bits |= 1 << k;
    return bits;
  }
};

inline Polygon Clip(const Polygon& polygon, const HalfSpace& space) {
  Polygon result;
  for (size_t i = 0; i < polygon.size(); ++i) {
    const Vector &p = polygon[i], &q = polygon[(i + 1) % polygon.size()];
    const mpq_class hp = space.Height(p), hq = space.Height(q);
    if (hp >= 0) result.push_back(p);
    if (sgn(hp) * sgn(hq) < 0) result.push_back(p + (q - p) * (hp / (hp - hq)));
  }
  return result;
}

/// The part of a convex polygon, segment or point that lies in a triangle with an area, each corner once.
inline Polygon Clip(Polygon polygon, const Triangle& triangle) {
  polygon = Clip(polygon, {triangle.normal, triangle.corners[0]});
  polygon = Clip(polygon, {triangle.normal * -1, triangle.corners[0]});
  for (const HalfSpace& edge : triangle.edges) polygon = Clip(polygon, edge);
  Polygon corners;
  for (const Vector& p : polygon)
    if (std::find(corners.begin(), corners.end(), p) == corners.end()) corners.push_back(p);
  return corners;
}

}  // namespace rational
