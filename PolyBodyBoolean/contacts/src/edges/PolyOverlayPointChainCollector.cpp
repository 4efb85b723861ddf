/*
 * Builds the chain of points that joins two copoints A and B across a mesh. After Begin, the chain
 * grows as copies in _chain; Refine moves its points towards the straight line from A to B, and
 * Commit drops those that are not needed and stores the rest with the segments between them. Begin
 * keeps pointers to A and B, so both must outlive the work.
 */
#include "PolyOverlayPointChainCollector.h"

#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayRouting.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace PolyOverlay {

using Distances = QORPolyMathGeoDistanceUtil;

PointChainCollector::PointChainCollector(QORPolyBodyOverlay& overlay, int curveSide)
    : _overlay(overlay),
      _reclassifier(overlay.GetOptions()),
      _curveSide(curveSide),
      _otherSide(1 - curveSide) {}

void PointChainCollector::Begin(QORPolyCopoint& a, QORPolyCopoint& b) {
  _a = &a;
  _b = &b;
  _common = GetFirstCommonSupport(a.GetMate()->support, b.GetMate()->support);
  // Without a common support, the points in between are put on A's.
  if (!_common) _common = a.GetMate()->support;
  _chain.assign(1, *a.GetPoint());
  _committed.clear();
}

QORPolyOverlayPoint PointChainCollector::MakePoint(QORPolyOverlayElement* element,
                                                   const QORMathPoint& position) const {
  Distances::Points at{position, _a->GetMate()->GetPosition()};
  if (const QORPolyOverlayBar* bar = _common->AsBar())
    Distances::SqDistanceMin_PointSegment(position, {bar->end[0], bar->end[1]}, &at);
  QORPolyOverlayPoint point;
  point.side[_otherSide].SetSupport(element);
  point.side[_otherSide].ProjectOnSupport(position);
  point.side[_curveSide].SetSupport(_common);
  point.side[_curveSide].ProjectOnSupport(at.second);
  point.SetPosition(point.side[0].GetPosition());
  _reclassifier.ReclassifyTipContact(point);
  return point;
}

QORPolyOverlayPoint PointChainCollector::StraightenChainPoint(const QORPolyOverlayPoint& point) const {
  const QORPolyCopoint& side = point.side[_otherSide];
  const double tolerance = _reclassifier.GetTolerance();
  Distances::Points at;
  // Points already within the tolerance of the line stay unchanged. Others move towards the line,
  // but no further than the triangles around their present support reach.
  if (Distances::SqDistanceMin_PointSegment(side.GetPosition(), {_a->GetPosition(), _b->GetPosition()}, &at) <
      tolerance * tolerance)
    return point;
  QORMathPoint nearest;
  QORPolyOverlayTriangle* const triangle = FindNearestTriangleAround(at.second, side.support, nearest);
  return triangle ? MakePoint(triangle, nearest) : point;
}

HRESULT PointChainCollector::SubdivideChainStretch(std::size_t i, int count,
                                                   std::vector<QORPolyOverlayPoint>& chain) const {
  const QORPolyCopoint &p = chain[i].side[_otherSide], &q = chain[i + 1].side[_otherSide];
  QORPolyOverlayElement* const common = GetFirstCommonSupport(p.support, q.support);
  if (!common) return E_FAIL;
  std::vector<QORPolyOverlayPoint> between;
  // The points are spaced evenly: a count of 4 puts them at 0.2, 0.4, 0.6 and 0.8 of the way.
  for (int k = 1; k <= count; ++k)
    between.push_back(
        MakePoint(common, p.GetPosition() + (q.GetPosition() - p.GetPosition()) * (k / (count + 1.0))));
  chain.insert(chain.begin() + static_cast<std::ptrdiff_t>(i) + 1, between.begin(), between.end());
  return S_OK;
}

// Adds the point only if one element holds both it and the end of the chain, or a single bar lies
// between them, which then gets a point of its own. On false the chain is unchanged, so Refine can
// try something else.
bool PointChainCollector::AppendNeighbour(const QORPolyOverlayPoint& point) {
  BarCrossing crossing;
  const Passage passage =
      FindCommonOrCrossingElement(_chain.back().side[_otherSide], point.side[_otherSide], crossing);
  if (passage == Passage::CrossingBar) Append(crossing.bar, crossing.onBar);
  if (passage != Passage::None) _chain.push_back(point);
  return passage != Passage::None;
}

void PointChainCollector::Refine() {
  constexpr int MostSubdivisions = 6, PointsPerSubdivision = 4;
  std::vector<QORPolyOverlayPoint> old = std::exchange(_chain, {_chain.front()});
  int nbSubdivisions = 0;
  std::size_t windowEnd = 0;  // where the stretch ends that is being subdivided
  for (std::size_t i = 0; i + 1 < old.size();) {
    if (i >= windowEnd) nbSubdivisions = 0;
    const QORPolyOverlayPoint candidate = i + 2 == old.size() ? old.back() : StraightenChainPoint(old[i + 1]);
    if (!AppendNeighbour(candidate)) {
      if (nbSubdivisions < MostSubdivisions &&
          SUCCEEDED(SubdivideChainStretch(i, PointsPerSubdivision, old))) {
        // windowEnd follows the old end of the stretch as points are inserted before it. At i = 0
        // it becomes 0 + 1 + 4 = 5, then 9 after a second subdivision, and the count starts anew
        // once i gets there.
        windowEnd = (nbSubdivisions++ == 0 ? i + 1 : windowEnd) + PointsPerSubdivision;
        continue;
      }
      // The points as they were routed are neighbours of each other and of what they are straightened to.
      if (!AppendNeighbour(old[i + 1])) _chain.insert(_chain.end(), {old[i], old[i + 1]});
      if (i + 2 < old.size()) _chain.push_back(candidate);
      windowEnd = 0;
    }
    ++i;
  }
}

std::vector<QORPolyOverlayPoint> PointChainCollector::GetUsefulPoints() const {
  std::vector<QORPolyOverlayPoint> useful;
  // Each point is compared with the last one kept, not with the one before it, since that may have
  // been dropped.
  for (std::size_t i = 0; i < _chain.size(); ++i)
    if (i == 0 || i + 1 == _chain.size() ||
        IsChainPointUseful(&_chain[i].side[_otherSide], &useful.back().side[_otherSide],
                           &_chain[i + 1].side[_otherSide]))
      useful.push_back(_chain[i]);
  return useful;
}

HRESULT PointChainCollector::Commit() {
  const std::vector<QORPolyOverlayPoint> useful = GetUsefulPoints();
  _chain.clear();
  if (useful.size() < 2) return S_FALSE;
  QOR_ASSERT(_a->GetPoint()->IsStored() && _b->GetPoint()->IsStored());
  _committed.assign(1, _a->GetPoint());
  for (std::size_t i = 1; i < useful.size(); ++i) {
    // The ends are A's and B's own stored points, not the copies in the chain.
    QORPolyOverlayPoint *const previous = _committed.back(), *point = _b->GetPoint();
    if (i + 1 < useful.size() && FAILED(_overlay.AddPoint(useful[i], point))) return E_FAIL;
    // AddPoint may give back the previous point; a segment needs two different ones.
    if (point == previous) continue;
    _committed.push_back(point);
    QORPolyOverlaySegment* segment = nullptr;
    _overlay.AddSegmentBetweenPoints(previous, point, nullptr, nullptr, false, segment);
    if (!segment) return E_FAIL;
  }
  return S_OK;
}

bool IsChainPointUseful(const QORPolyCopoint* side, const QORPolyCopoint* previous,
                        const QORPolyCopoint* next) {
  if (!side) return false;
  for (const QORPolyCopoint* neighbour : {previous, next}) {
    if (!neighbour || neighbour->support != side->support) continue;
    if (HaveSameSupports(side->owner, neighbour->owner)) return false;
    if (side->support->IsTip() && side->GetMate()->support->IsBar()) return false;
  }
  // A neighbour covers the point if it lies on the same elements or on parts of them, on both
  // operands. If both neighbours do, the segment between them can do without this point, while a
  // point on a bar between two triangles is kept.
  const auto covers = [side](const QORPolyCopoint* neighbour) {
    return !neighbour || (IsSameOrSubElement(neighbour->support, side->support) &&
                          IsSameOrSubElement(neighbour->GetMate()->support, side->GetMate()->support));
  };
  return (!previous && !next) || !covers(previous) || !covers(next);
}

}  // namespace PolyOverlay
