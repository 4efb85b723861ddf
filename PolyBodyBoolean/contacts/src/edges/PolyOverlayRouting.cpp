// An edge of one operand has been found to lie on the other one at two places, A and B, and the straight
// piece between them has to become a chain of points on that other mesh. Where one triangle holds both
// places, or two neighbouring ones do, the chain is straight, with at most one point on the bar between them.
// Elsewhere it follows the bars of the mesh, and `PointChainCollector::Refine` pulls it straight afterwards.
//
// The chain along bars is looked for in three ways. The first is the shortest path between clusters of
// coinciding tips, found by A*. It may use the bars of all operands, and counts only if the reference of each
// cluster lies on this mesh. The second is a greedy walk from B, which always steps to the neighbour nearest
// to A and gives up at a dead end. The last is Dijkstra's shortest path from B in the mesh alone. It finds a
// way if there is one, but visits all vertices that are nearer to B than A is.

#include "PolyOverlayRouting.h"

#include <algorithm>
#include <limits>
#include <map>
#include <set>

#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMinBars.h"
#include "PolyOverlayPointChainCollector.h"
#include "PolyOverlayTipNeighbourIterator.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace PolyOverlay {

namespace {

using Distances = QORPolyMathGeoDistanceUtil;
using TipPath = std::vector<QORPolyOverlayTip*>;

constexpr double Far = std::numeric_limits<double>::max();

bool AreOnOneOperand(const QORPolyCopoint& a, const QORPolyCopoint& b) {
  return a.support && b.support && a.support->GetOperand() == b.support->GetOperand();
}

/// Returns the crossing of the lowest score over a bar between a triangle at A and one at B.
template <class Score>
BarCrossing FindBestSharedBar(const QORPolyCopoint& a, const QORPolyCopoint& b, const Score& scoreOf) {
  BarCrossing best;
  const std::vector<QORPolyOverlayTriangle*> atB = CollectElementTriangles(b.support);
  for (const QORPolyOverlayTriangle* first : CollectElementTriangles(a.support))
    for (const QORPolyOverlayTriangle* second : atB) {
      QORPolyOverlayBar* const bar = first != second ? FindCommonBar(first, second) : nullptr;
      if (!bar) continue;
      Distances::Points at;
      const double square = Distances::SqDistanceMin_SegmentSegment({a.GetPosition(), b.GetPosition()},
                                                                    {bar->end[0], bar->end[1]}, &at);
      const BarCrossing crossing{bar, at.first, at.second, square};
      if (!best.bar || scoreOf(crossing) < scoreOf(best)) best = crossing;
    }
  return best;
}

/// The path runs from A's side to B's.
HRESULT EmitTipPath(QORPolyCopoint& a, QORPolyCopoint& b, const TipPath& path,
                    PointChainCollector& collector) {
  collector.Begin(a, b);
  for (QORPolyOverlayTip* tip : path)
    if (tip != a.support && tip != b.support) collector.Append(tip, tip->position);
  collector.Append(b);
  return S_OK;
}

}  // namespace

HRESULT LinkCopoints(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector, bool commit) {
  collector.Begin(a, b);
  if (!AreOnOneOperand(a, b)) return S_FALSE;
  BarCrossing crossing;
  const Passage passage = FindCommonOrCrossingElement(a, b, crossing);
  if (passage == Passage::CrossingBar) collector.Append(crossing.bar, crossing.onBar);
  if (passage != Passage::None) collector.Append(b);

  const double tolerance = QORPolyOverlayReclassifier(a.support->GetOverlay()->GetOptions()).GetTolerance();
  if (passage == Passage::None || crossing.squareDistance > tolerance * tolerance) {
    const HRESULT code = RouteBetweenCopoints(a, b, collector);
    if (code == S_OK) collector.Refine();
    if (code != S_OK && passage == Passage::None) return code;
  }
  return commit ? collector.Commit() : S_OK;
}

HRESULT RouteBetweenCopoints(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector) {
  if (RouteByPermanentPath(a, b, collector) == S_OK || RouteByGreedyWalk(a, b, collector) == S_OK)
    return S_OK;
  return RouteByShortestPath(a, b, collector);
}

HRESULT RouteByPermanentPath(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector) {
  const QORPolyBodyOverlay& overlay = *a.support->GetOverlay();
  std::vector<Tip> keys;
  if (FAILED(GetShortestPathPermanent(overlay, FindNearestVertexKey(a.support, b.GetPosition()),
                                      FindNearestVertexKey(b.support, a.GetPosition()), keys, Far)))
    return S_FALSE;
  TipPath path;
  for (const Tip& key : keys) {
    path.push_back(GetOrCreateTip(overlay, key));
    if (!path.back() || path.back()->GetOperand() != a.support->GetOperand()) return S_FALSE;
  }
  return EmitTipPath(a, b, path, collector);
}

HRESULT RouteByGreedyWalk(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector) {
  const auto distanceOf = [&](const QORPolyOverlayTip* tip) {
    return tip->position.SquareDistanceTo(a.GetPosition());
  };
  KeySet<QORPolyOverlayTip*> walked;
  QORPolyOverlayTip* tip =
      GetOrCreateTip(*a.support->GetOverlay(), FindNearestVertexKey(b.support, a.GetPosition()));
  for (walked.Insert(tip); !GetFirstCommonSupport(tip, a.support); walked.Insert(tip)) {
    QORPolyOverlayTip* next = nullptr;
    for (QORPolyOverlayTip* neighbour : TipNeighbourIterator(tip, /*existingOnly=*/false))
      if (!walked.Contains(neighbour) && (!next || distanceOf(neighbour) < distanceOf(next)))
        next = neighbour;
    if (!next) return S_FALSE;
    tip = next;
  }
  return EmitTipPath(a, b, {std::reverse_iterator(walked.end()), std::reverse_iterator(walked.begin())},
                     collector);
}

HRESULT RouteByShortestPath(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector) {
  struct Record {
    QORPolyOverlayTip *tip, *previous;
    double distance;  ///< from B
  };
  std::map<unsigned, Record> records;
  std::set<std::pair<double, unsigned>> queue;
  const auto offer = [&](QORPolyOverlayTip* tip, QORPolyOverlayTip* previous, double distance) {
    Record& record = records.try_emplace(tip->id, Record{tip, nullptr, Far}).first->second;
    if (distance >= record.distance) return;
    queue.erase({record.distance, tip->id});
    queue.emplace(distance, tip->id);
    record = {tip, previous, distance};
  };
  for (int i = 0; i <= b.support->GetDimension(); ++i)
    offer(GetTip(b.support, i), nullptr, GetVertexPosition(b.support, i).DistanceTo(b.GetPosition()));

  QORPolyOverlayTip* last = nullptr;
  for (double best = Far; !queue.empty() && queue.begin()->first < best;) {
    const Record record = records.at(queue.begin()->second);
    queue.erase(queue.begin());
    const double total = record.distance + record.tip->position.DistanceTo(a.GetPosition());
    if (total < best && (record.tip == a.support || IsVertexOfElement(record.tip, a.support))) {
      best = total;
      last = record.tip;
    }
    for (QORPolyOverlayTip* neighbour : TipNeighbourIterator(record.tip, /*existingOnly=*/false))
      offer(neighbour, record.tip, record.distance + record.tip->position.DistanceTo(neighbour->position));
  }
  TipPath path;
  for (; last; last = records.at(last->id).previous) path.push_back(last);
  return path.empty() ? S_FALSE : EmitTipPath(a, b, path, collector);
}

bool FindCrossingBar(const QORPolyCopoint& a, const QORPolyCopoint& b, BarCrossing& crossing) {
  crossing = FindBestSharedBar(a, b, [&](const BarCrossing& over) {
    return a.GetPosition().DistanceTo(over.onBar) + over.onBar.DistanceTo(b.GetPosition());
  });
  return crossing.bar != nullptr;
}

Passage FindCommonOrCrossingElement(const QORPolyCopoint& a, const QORPolyCopoint& b, BarCrossing& crossing) {
  if (!AreOnOneOperand(a, b)) return Passage::None;
  if (GetFirstCommonSupport(a.support, b.support)) return Passage::CommonSupport;
  return FindCrossingBar(a, b, crossing) ? Passage::CrossingBar : Passage::None;
}

QORPolyOverlayBar* FindNearestSharedSide(const QORPolyCopoint& a, const QORPolyCopoint& b,
                                         QORPolyCopoint& between) {
  if (!AreOnOneOperand(a, b) || a.support == b.support) return nullptr;
  const BarCrossing crossing =
      FindBestSharedBar(a, b, [](const BarCrossing& over) { return over.squareDistance; });
  if (!crossing.bar) return nullptr;
  between.SetSupport(crossing.bar);
  between.ProjectOnSupport(crossing.onBar);
  between.GetMate()->SetPosition(crossing.onWay);
  return crossing.bar;
}

Tip FindNearestVertexKey(const QORPolyOverlayElement* element, const QORMathPoint& position) {
  int nearest = 0;
  for (int i = 1; i <= element->GetDimension(); ++i)
    if (position.SquareDistanceTo(GetVertexPosition(element, i)) <
        position.SquareDistanceTo(GetVertexPosition(element, nearest)))
      nearest = i;
  return GetVertexKey(element, nearest);
}

std::vector<QORPolyOverlayTriangle*> CollectElementTriangles(QORPolyOverlayElement* element) {
  std::vector<QORPolyOverlayTriangle*> triangles;
  IterateOnElementTriangles(element, [&](const Triangle& key, int) {
    triangles.push_back(GetOrCreateTriangle(*element->GetOverlay(), key));
    return S_OK;
  });
  return triangles;
}

QORPolyOverlayTriangle* FindNearestTriangleAround(const QORMathPoint& position,
                                                  QORPolyOverlayElement* element, QORMathPoint& nearest) {
  QORPolyOverlayTriangle* found = nullptr;
  double least = Far;
  for (QORPolyOverlayTriangle* triangle : CollectElementTriangles(element)) {
    QORMathPoint closest;
    const double square = GetPointTriangleSquareDistance(position, triangle, closest);
    if (square >= least) continue;
    least = square;
    found = triangle;
    nearest = closest;
  }
  return found;
}

}  // namespace PolyOverlay
