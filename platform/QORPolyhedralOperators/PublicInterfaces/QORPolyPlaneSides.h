#pragma once

#include <algorithm>
#include <cmath>

#include "QORMathPlane.h"
#include "QORMathTransformation.h"

/// Places points and tells on which side of a plane they lie.
///
/// A point lies on the plane when it is within the half thickness, or when only rounding may keep it off: so
/// a plane through a face of a turned body holds that face. The answer depends on the point's coordinates
/// alone; whatever shares a point agrees about it.
class QORPolyPlaneSides {
 public:
  struct Placed {
    QORMathPoint point;
    double height;  ///< above the plane
    int side;       ///< +1 above, 0 on the plane, -1 below
  };

  QORPolyPlaneSides(const QORMathPlane& plane, const QORMathTransformation* transformation,
                    double halfThickness)
      : _origin(plane.GetOrigin()),
        _normal(plane.GetNormal()),
        _transformation(transformation),
        _halfThickness(halfThickness),
        _farthest(OneNorm(_origin.ToVector())) {
    if (!transformation) return;
    const QORMath3x3Matrix& matrix = transformation->GetMatrix();
    _stretch =
        std::max({OneNorm(matrix.GetColumn(1)), OneNorm(matrix.GetColumn(2)), OneNorm(matrix.GetColumn(3))});
    _farthest += OneNorm(transformation->GetVector());
  }

  Placed operator()(const QORMathPoint& source) const {
    const QORMathPoint point = _transformation ? *_transformation * source : source;
    const double height = (point - _origin) * _normal;
    const double reach = _halfThickness + GetNoise(OneNorm(source.ToVector()));
    return {point, height, height > reach ? 1 : height < -reach ? -1 : 0};
  }

  /// How far rounding may move the height of a point whose coordinates add up to that.
  double GetNoise(double size) const { return 16 * 0x1p-53 * (_stretch * size + _farthest); }

  static double OneNorm(const QORMathVector& v) { return std::abs(v.x) + std::abs(v.y) + std::abs(v.z); }

 private:
  QORMathPoint _origin;
  QORMathVector _normal;
  const QORMathTransformation* _transformation;
  double _halfThickness;
  double _stretch = 1.0, _farthest;
};

/// Where the line between two points on different sides meets the plane: the same for either order.
inline QORMathPoint CrossPlane(const QORPolyPlaneSides::Placed& a, const QORPolyPlaneSides::Placed& b) {
  const QORPolyPlaneSides::Placed &below = a.height < b.height ? a : b, &above = a.height < b.height ? b : a;
  return below.point + (above.point - below.point) * (below.height / (below.height - above.height));
}
