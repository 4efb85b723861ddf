#include "QORPolyRayTriangleIntersector.h"

int QORPolyRayTriangleIntersector::Run(const QORMathPoint& origin, const QORMathVector& direction,
                                       const QORMathPoint& p0, const QORMathPoint& p1,
                                       const QORMathPoint& p2) {
  int axis = std::abs(direction.x) > std::abs(direction.y) ? 0 : 1;
  if (!(std::abs(direction[axis]) > std::abs(direction.z))) axis = 2;
  if (direction[axis] == 0.0) return 1;
  const int u = (axis + 1) % 3, v = (axis + 2) % 3;
  const double shearU = direction[u] / direction[axis], shearV = direction[v] / direction[axis];

  // Each corner is seen along the ray by itself, so that neighbours see it at the same place. The sign of a
  // difference of two rounded products is right or 0: what lies on an edge belongs to both sides of it.
  const auto see = [&](const QORMathPoint& p) {
    const QORMathVector way = p - origin;
    return QORMathVector(way[u] - shearU * way[axis], way[v] - shearV * way[axis], 0);
  };
  const QORMathVector a = see(p0), b = see(p1), c = see(p2);
  const double opposite0 = b.x * c.y - c.x * b.y;
  const double opposite1 = c.x * a.y - a.x * c.y;
  const double opposite2 = a.x * b.y - b.x * a.y;
  if ((opposite0 < 0 || opposite1 < 0 || opposite2 < 0) && (opposite0 > 0 || opposite1 > 0 || opposite2 > 0))
    return 1;
  const double area = opposite0 + opposite1 + opposite2;
  if (!(area != 0.0)) return 1;
  w0 = opposite0 / area, w1 = opposite1 / area, w2 = opposite2 / area;
  return 0;
}
