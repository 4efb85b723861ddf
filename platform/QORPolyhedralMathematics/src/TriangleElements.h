#pragma once

#include <cmath>

#include "QORPolyExactArithmetic.h"

// What the intersectors share. An element of a triangle is written as the set of edges that hold it, one bit
// each: corner k lies on edges k and k - 1.

namespace TriangleElements {

constexpr int Next(int k) { return k == 2 ? 0 : k + 1; }
constexpr int Previous(int k) { return k == 0 ? 2 : k - 1; }
constexpr int CornerBits(int k) { return 1 << k | 1 << Previous(k); }
constexpr bool IsCorner(int element) { return (element & (element - 1)) != 0; }

/// Sides of a point inside the three edges of a triangle: +1 inside, 0 on the edge's line.
struct EdgeSides {
  int side[3];
  bool IsWithin() const { return side[0] >= 0 && side[1] >= 0 && side[2] >= 0; }
  int Element() const { return (side[0] == 0 ? 1 : 0) | (side[1] == 0 ? 2 : 0) | (side[2] == 0 ? 4 : 0); }
};

/// Turns of points in the plane of a triangle, seen along an axis in which the triangle keeps an area.
class TurnsInPlane {
 public:
  TurnsInPlane(const QORPolyExactArithmetic& arithmetic, const QORMathPoint* const (&triangle)[3])
      : _arithmetic(arithmetic) {
    const QORMathVector normal = (*triangle[1] - *triangle[0]) ^ (*triangle[2] - *triangle[0]);
    _axis = std::abs(normal.x) > std::abs(normal.y) ? 0 : 1;
    if (!(std::abs(normal[_axis]) > std::abs(normal.z))) _axis = 2;
    for (int tries = 0; tries < 3; ++tries) {
      _ofTriangle = Turn(*triangle[0], *triangle[1], *triangle[2]);
      if (_ofTriangle != 0) break;
      _axis = Next(_axis);
    }
  }

  /// 0 only when the triangle is flat.
  int OfTriangle() const { return _ofTriangle; }
  /// The axis along which the plane is seen.
  int GetAxis() const { return _axis; }
  int Turn(const QORMathPoint& p, const QORMathPoint& q, const QORMathPoint& r) const {
    const int u = Next(_axis), v = Previous(_axis);
    if ((r[u] == p[u] && r[v] == p[v]) || (r[u] == q[u] && r[v] == q[v]))
      return 0;  // neighbours share corners
    return _arithmetic.Orientation2D(p[u], p[v], q[u], q[v], r[u], r[v]);
  }

 private:
  const QORPolyExactArithmetic& _arithmetic;
  int _axis, _ofTriangle = 0;
};

}  // namespace TriangleElements
