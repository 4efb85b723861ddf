/*
 * Judges placements by where they carry an anchor point: the pipe filter wants it within a radius
 * of a polyline, and the box filter builds its region from eight corners.
 */
#include "QORPolyAssemblyPPFilter.h"

#include "QORPolyMathGeoDistanceUtil.h"

QORPolyAssemblyPPFilterBox::QORPolyAssemblyPPFilterBox(const QORMathPoint& anchor, const QORMathBox& box)
    : _anchor(anchor) {
  if (box.IsEmpty()) return;
  const QORMathPoint corners[] = {box.GetLow(), box.GetHigh()};
  std::vector<QORMathPoint> points;
  for (int i = 0; i < 8; ++i) points.push_back({corners[i & 1].x, corners[i >> 1 & 1].y, corners[i >> 2].z});
  _box.DefineElements(points);
}

bool QORPolyAssemblyPPFilterPipe::Filter(const QORMathTransformation& placement) const {
  const QORMathPoint anchor = placement * _anchor;
  const auto isNear = [&](int segment) {
    return QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(
               anchor, {_points[segment], _points[segment + 1]}) <= _radius * _radius;
  };
  const int segments = GetNbPoint() - 1;
  if (_guidingSegment < 0 || _guidingSegment >= segments) {
    for (int segment = 0; segment < segments; ++segment)
      if (isNear(segment)) return true;
    // Without points the pipe lets everything through; a single point makes no segment and lets
    // nothing through.
    return _points.empty();
  }
  double back = 0;
  for (int segment = _guidingSegment; segment >= 0; --segment) {
    if (isNear(segment)) return true;
    if (segment != _guidingSegment) back += _points[segment].DistanceTo(_points[segment + 1]);
    // With a look-back of 5 and earlier segments 3 long, two of those are tested: the sum is 3,
    // then 6.
    if (_lookBack > 0 && back > _lookBack) return false;
  }
  return false;
}
