/*
 * Accepts a placement when the anchor, moved by it, lies within the radius of a polyline built by
 * AppendPoint. With a valid guiding segment only that one and those before it are tested,
 * otherwise the whole polyline.
 */
#include "QORPolyAssemblyPPFilterPipe.h"

#include <cmath>

#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyPPReport.h"

QORPolyAssemblyPPFilterPipe::QORPolyAssemblyPPFilterPipe(const QORMathPoint& anchor, double radius)
    : _anchor(anchor), _radius(std::abs(radius)) {
  QORPolyPPReport::Write("QORPolyAssemblyPPFilterPipe(", anchor, ",iRadius:", radius, "\n");
}

void QORPolyAssemblyPPFilterPipe::AppendPoint(const QORMathPoint& point) {
  QORPolyPPReport::Write("QORPolyAssemblyPPFilterPipe::AppendPoint(", point, ")\n");
  _points.push_back(point);
}

bool QORPolyAssemblyPPFilterPipe::Filter(const QORMathTransformation& placement) {
  const QORMathPoint anchor = placement * _anchor;
  const auto isNear = [&](int segment) {
    return QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(
               anchor, {_points[segment], _points[segment + 1]}) <= _radius * _radius;
  };
  const int segments = GetNbPoint() - 1;
  if (_guidingSegment < 0 || _guidingSegment >= segments) {
    for (int segment = 0; segment < segments; ++segment)
      if (isNear(segment)) return true;
    // Without points there is no pipe to leave, so every placement passes.
    return _points.empty();
  }
  double back = 0;
  for (int segment = _guidingSegment; segment >= 0; --segment) {
    if (isNear(segment)) return true;
    // The guiding segment's own length is not counted. With a look-back of 5 and segments of
    // length 3, two earlier segments are tested before 6 exceeds 5.
    if (segment != _guidingSegment) back += _points[segment].DistanceTo(_points[segment + 1]);
    if (_lookBack > 0 && back > _lookBack) return false;
  }
  return false;
}
