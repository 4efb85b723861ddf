#include "PolyHubView.h"

#include <algorithm>
#include <cmath>

#include "QORPolyMathGeoDistanceUtil.h"

namespace Poly {

std::optional<HubView> HubView::Create(std::span<const Triangle> triangles) {
  if (triangles.empty()) return {};
  const auto isCommon = [&](const QORMathPoint& corner) {
    return std::ranges::all_of(triangles,
                               [&](const Triangle& other) { return std::ranges::count(other, corner) == 1; });
  };
  const auto hub = std::ranges::find_if(triangles[0], isCommon);
  if (hub == triangles[0].end()) return {};

  HubView view;
  view._hub = *hub;
  double squareReach = HUGE_VAL;
  for (const Triangle& triangle : triangles) {
    const auto k = std::ranges::find(triangle, view._hub) - triangle.begin();
    const QORMathPoint &from = triangle[(k + 1) % 3], &to = triangle[(k + 2) % 3];
    squareReach =
        std::min(squareReach, QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(view._hub, {from, to}));
    const QORMathPoint start = QORMathPoint() + (from - view._hub).Normalized();
    const QORMathPoint end = QORMathPoint() + (to - view._hub).Normalized();
    // The arc between the two directions bulges out over its chord by no more than this.
    QORMathBox arc(start, end);
    arc.Inflate(1 - std::sqrt(std::max(0.0, 1 - start.SquareDistanceTo(end) / 4)));
    view._directions.AddInside(arc);
  }
  view._reach = std::sqrt(squareReach);
  if (!(view._reach > 0) || !std::isfinite(view._reach)) return {};
  return view;
}

bool HubView::MeetsOnlyAtHub(const HubView& other, double distance) const {
  if (distance > 0 ? _hub.SquareDistanceTo(other._hub) > distance * distance : _hub != other._hub)
    return false;
  // Two places in directions that differ by d are at least 0.8 d apart for each unit of their distance from
  // the hub, as long as d is below 1. The hubs may be as far apart as the triangles.
  constexpr double Rounding = 1e-12, Share = 0.8, Slack = 3;
  const double least = (Slack * distance / std::min(_reach, other._reach) + Rounding) / Share;
  if (least > 1) return false;
  for (int axis = 0; axis < 3; ++axis)
    if (_directions.GetLow()[axis] - other._directions.GetHigh()[axis] > least ||
        other._directions.GetLow()[axis] - _directions.GetHigh()[axis] > least)
      return true;
  return false;
}

}  // namespace Poly
