/*
 * Ranks pairs by the dimensions of their elements and decides whether a new pair replaces the kept
 * one.
 */
#include "BVHMeasureBetweenLocal_DistanceRecord.h"

namespace {

using Kind = BVHMeasureBetweenLocal_BVHContent::Kind;
using Measure = QORPolyBVHMeasureBetween;

/// 0 for points, 1 for curves, 2 for surfaces.
int GetDimension(Kind kind) {
  if (kind == Kind::IsPoint) return 0;
  return kind == Kind::IsTriangle || kind == Kind::IsPlane ? 2 : 1;
}

}  // namespace

Measure::DistanceType BVHMeasureBetweenLocal_DistanceRecord::GetType(Kind first, Kind second) {
  static constexpr DistanceType Types[3][3] = {
      {Measure::PointPoint, Measure::PointCurve, Measure::PointSurface},
      {Measure::CurvePoint, Measure::CurveCurve, Measure::CurveSurface},
      {Measure::SurfacePoint, Measure::SurfaceCurve, Measure::SurfaceSurface}};
  return Types[GetDimension(first)][GetDimension(second)];
}

void BVHMeasureBetweenLocal_DistanceRecord::Record(double cost, const Side& first, const Side& second) {
  const DistanceType type = GetType(first.kind, second.kind);
  // With a tie of 0.01 and a kept cost of 4, a pair of the same type needs less than 4, a lower
  // type wins even at 4.005, and a higher one has to get below 3.99. A lower type can thus raise
  // the kept cost a little.
  const bool isBetter = !HasDistance() || type == _type ? cost < _cost
                        : type < _type                  ? cost - _cost < _tie
                                                        : _cost - cost > _tie;
  if (isBetter) _cost = cost, _type = type, _first = first, _second = second;
}
