#include "QORPolyRayTriangleIntersector.h"

#include "QORPolyExactArithmetic.h"

namespace {

/// Returns true if one component is below 0 and another above. There is no branch for each of them, since the
/// processor could not guess these signs.
bool HasBothSigns(double a, double b, double c) {
  const double least = a < b ? a : b, largest = a > b ? a : b;
  return ((least < c ? least : c) < 0) & ((largest > c ? largest : c) > 0);
}

/// The areas, each times two, that the origin spans with the sides opposite of a, b and c; their signs are
/// right. It stands by itself so that the common way around it stays short.
[[gnu::noinline]] QORMathVector FindExactAreas(QORMathPoint2D a, QORMathPoint2D b, QORMathPoint2D c) {
  const QORPolyExactArithmetic exact(QORPolyExactArithmetic::Floating);
  return {exact.Determinant2D(b, c, {}), exact.Determinant2D(c, a, {}), exact.Determinant2D(a, b, {})};
}

}  // namespace

int QORPolyRayTriangleIntersector::Run(const QORMathPoint& origin, const QORMathVector& direction,
                                       const QORMathPoint& p0, const QORMathPoint& p1,
                                       const QORMathPoint& p2) {
  SetLine(origin, direction);
  return Run(p0, p1, p2);
}

void QORPolyRayTriangleIntersector::SetLine(const QORMathPoint& origin, const QORMathVector& direction) {
  int axis = std::abs(direction.x) > std::abs(direction.y) ? 0 : 1;
  if (!(std::abs(direction[axis]) > std::abs(direction.z))) axis = 2;
  _origin = origin;
  _axis = direction[axis] == 0.0 ? -1 : axis;
  _shearU = direction[(axis + 1) % 3] / direction[axis];
  _shearV = direction[(axis + 2) % 3] / direction[axis];
}

int QORPolyRayTriangleIntersector::Run(const QORMathPoint& p0, const QORMathPoint& p1,
                                       const QORMathPoint& p2) {
  if (_axis < 0) return 1;
  const int axis = _axis, u = (axis + 1) % 3, v = (axis + 2) % 3;

  // Each corner is seen along the ray by itself, so that neighbours see it at the same place. The sign of a
  // difference of two rounded products is right or 0: what lies on an edge belongs to both sides of it.
  const auto see = [&](const QORMathPoint& p) {
    const double along = p[axis] - _origin[axis];
    return QORMathPoint2D(p[u] - _origin[u] - _shearU * along, p[v] - _origin[v] - _shearV * along);
  };
  const QORMathPoint2D a = see(p0), b = see(p1), c = see(p2);
  double areaA = b.x * c.y - c.x * b.y, areaB = c.x * a.y - a.x * c.y, areaC = a.x * b.y - b.x * a.y;
  if (HasBothSigns(areaA, areaB, areaC)) return 1;

  // Seen nearly edge on, the areas are mostly rounding, and a 0 among them may hide a miss.
  const double size =
      (std::abs(a.x) + std::abs(b.x) + std::abs(c.x)) * (std::abs(a.y) + std::abs(b.y) + std::abs(c.y));
  if (std::abs(areaA + areaB + areaC) <= 1e-3 * size) {
    const QORMathVector areas = FindExactAreas(a, b, c);
    areaA = areas.x, areaB = areas.y, areaC = areas.z;
    if (HasBothSigns(areaA, areaB, areaC)) return 1;
  }
  const double area = areaA + areaB + areaC;
  if (!(std::abs(area) > 0.0)) return 1;
  w0 = areaA / area, w1 = areaB / area, w2 = areaC / area;
  return 0;
}
