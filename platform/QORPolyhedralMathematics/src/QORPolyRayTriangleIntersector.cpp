#include "QORPolyRayTriangleIntersector.h"

#include "QORPolyExactArithmetic.h"

namespace {

/// Returns true if one component is below 0 and another above. There are no branches, since the processor
/// could not guess these signs.
bool HasBothSigns(const QORMathVector& v) {
  return ((v.x < 0) | (v.y < 0) | (v.z < 0)) & ((v.x > 0) | (v.y > 0) | (v.z > 0));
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
  const int axis = _axis, u = axis == 2 ? 0 : axis + 1, v = axis == 0 ? 2 : axis - 1;

  // Each corner is seen along the ray by itself, so that neighbours see it at the same place. The sign of a
  // difference of two rounded products is right or 0: what lies on an edge belongs to both sides of it.
  const auto see = [&](const QORMathPoint& p) {
    const double along = p[axis] - _origin[axis];
    return QORMathPoint2D(p[u] - _origin[u] - _shearU * along, p[v] - _origin[v] - _shearV * along);
  };
  const QORMathPoint2D a = see(p0), b = see(p1), c = see(p2);
  QORMathVector areas(b.x * c.y - c.x * b.y, c.x * a.y - a.x * c.y, a.x * b.y - b.x * a.y);
  if (HasBothSigns(areas)) return 1;

  // Seen nearly edge on, the areas are mostly rounding, and a 0 among them may hide a miss.
  const double size =
      (std::abs(a.x) + std::abs(b.x) + std::abs(c.x)) * (std::abs(a.y) + std::abs(b.y) + std::abs(c.y));
  if (std::abs(areas.x + areas.y + areas.z) <= 1e-3 * size) {
    const QORPolyExactArithmetic exact(QORPolyExactArithmetic::Floating);
    areas = {exact.Determinant2D(b, c, {}), exact.Determinant2D(c, a, {}), exact.Determinant2D(a, b, {})};
    if (HasBothSigns(areas)) return 1;
  }
  const double area = areas.x + areas.y + areas.z;
  if (!(std::abs(area) > 0.0)) return 1;
  w0 = areas.x / area, w1 = areas.y / area, w2 = areas.z / area;
  return 0;
}
