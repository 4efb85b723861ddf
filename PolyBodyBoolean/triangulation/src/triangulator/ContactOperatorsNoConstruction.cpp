// The stage of the contact operators that makes no tip at a crossing. It serves tolerant overlays: their
// contacts are projections, which cross for no good reason, and whatever is dropped here the exact search of
// the next pass finds again.
#include <algorithm>
#include <memory>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayCrossingSearch.h"
#include "PolyOverlayElementPass.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMergedTipCollector.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleChart.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayTriangulatorContactOperators.h"
#include "QORPolyOverlayTriangulatorTransferElement.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using ContactOperators = QORPolyOverlayTriangulatorN::ContactOperators;
using TransferElement = QORPolyOverlayTriangulatorN::TransferElement;

namespace {

constexpr double SearchCellSize = 0.05;
/// The first passes always run their transfer. Images of images end soon after; the limit is for those that
/// do not.
constexpr int LeastPasses = 2, MaxPasses = 20;

/// A tip that lies on a bar inside the triangle, without being one of its ends.
struct TipOnBar {
  QORPolyOverlayTip* tip;
  QORPolyOverlayBar* bar;
  double weights[3];
};

/// What a search of some triangles has found.
struct NoConstructionContext {
  std::vector<QORPolyOverlayBar*> barsToRemove;
  std::vector<TipOnBar> tipsOnBars;
  std::unique_ptr<CrossingSearch> search;

  void Append(const NoConstructionContext& other) {
    AppendAll(barsToRemove, other.barsToRemove);
    AppendAll(tipsOnBars, other.tipsOnBars);
  }
};

bool IsAtEnd(const QORPolyIntersection& meeting, int side) {
  return meeting.type != QORPolyIntersection::Overlap &&
         (meeting.weights[side][0] == 0 || meeting.weights[side][1] == 0);
}

/// Notes the place where one bar ends on another one. Returns false when they cross.
bool RecordTipOnBar(const QORPolyBar2D* const bars[2], const QORPolyIntersection& meeting,
                    const QORPolyOverlayTriangle* triangle, std::vector<TipOnBar>& tips) {
  if (IsAtEnd(meeting, 0) == IsAtEnd(meeting, 1)) return false;
  const int ending = IsAtEnd(meeting, 0) ? 0 : 1, other = 1 - ending;
  const QORPolyVertex2D* const vertex =
      meeting.weights[ending][1] == 0 ? Poly::StartVertex(bars[ending]) : Poly::EndVertex(bars[ending]);
  QORPolyOverlayTip* const tip = Poly::GetAttribute<QORPolyOverlayTip>(vertex);
  QORPolyOverlayBar* const bar = Poly::GetAttribute<QORPolyOverlayBar>(bars[other]);
  if (!tip || GetExplicitBar(bar) != triangle) return false;
  const bool isReversed =
      Poly::GetAttribute<QORPolyOverlayTip>(Poly::StartVertex(bars[other])) != bar->FindTip(0);
  tips.push_back({tip, bar, {meeting.weights[other][isReversed], meeting.weights[other][!isReversed], 0}});
  return true;
}

/// Chooses a bar of each two that cross inside the triangle. Only reads the overlay.
void ResolveTriangleNoConstruction(const QORPolyOverlayTriangle* triangle, NoConstructionContext& context) {
  if (!context.search)
    context.search =
        std::make_unique<CrossingSearch>(*triangle->GetOverlay()->GetArithmetic(), SearchCellSize);
  QORPolyPolygon2D polygon;
  if (!BuildTriangleSimplePolygon(triangle, polygon, true, nullptr, nullptr)) ThrowExceptionHR(E_FAIL);

  // Each conflict names the bars whose inside is met, and that lie inside the triangle.
  std::vector<std::array<QORPolyOverlayBar*, 2>> conflicts;
  Poly::Map<const QORPolyOverlayBar*, int> nbCrossings;
  context.search->Run(polygon, [&](const QORPolyBar2D* first, const QORPolyBar2D* second,
                                   const QORPolyIntersection& meeting) {
    const QORPolyBar2D* const bars[2] = {first, second};
    if (RecordTipOnBar(bars, meeting, triangle, context.tipsOnBars)) return;
    std::array<QORPolyOverlayBar*, 2>& conflict = conflicts.emplace_back();
    for (const int side : {0, 1}) {
      QORPolyOverlayBar* bar = Poly::GetAttribute<QORPolyOverlayBar>(bars[side]);
      if (IsAtEnd(meeting, side) || GetExplicitBar(bar) != triangle) continue;
      conflict[side] = bar;
      nbCrossings.Insert(bar, 0);
      ++*nbCrossings.Find(bar);
    }
  });

  KeySet<QORPolyOverlayBar*> chosen;
  for (const auto& [a, b] : conflicts) {
    if ((!a && !b) || chosen.Contains(a) || chosen.Contains(b)) continue;
    const bool takesFirst =
        !b || (a && std::pair(*nbCrossings.Find(a), b->id) > std::pair(*nbCrossings.Find(b), a->id));
    chosen.Insert(takesFirst ? a : b);
  }
  context.barsToRemove.insert(context.barsToRemove.end(), chosen.begin(), chosen.end());
}

struct TransferContext {
  std::vector<TransferElement::TransferRecord> records;

  void Append(const TransferContext& other) { AppendAll(records, other.records); }
};

}  // namespace

void ContactOperators::ProcessTriangleContactsIntersectionsNoConstruction() {
  TriangleSet triangles;
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
    if (IsOurs(triangle) && (triangle->points || triangle->segments || triangle->patches))
      triangles.Insert(triangle);

  unsigned nbTips = _overlay.GetNbImplicitTips();
  for (int pass = 0; !triangles.IsEmpty(); ++pass) {
    ResolvePass(triangles);
    const bool hasNewTips =
        std::exchange(nbTips, _overlay.GetNbImplicitTips()) < _overlay.GetNbImplicitTips();
    if (pass == MaxPasses || (pass >= LeastPasses && !hasNewTips)) break;
    TransferBarThroughPatchesNoConstruction(triangles);
  }
}

/// Adds the triangles that it comes back to.
void ContactOperators::ResolvePass(TriangleSet& triangles) {
  TriangleSet waiting = triangles;
  for (int round = 0; !waiting.IsEmpty() && round < MaxPasses; ++round) {
    BarSet bars;
    ResolveTriangleContactsIntersectionsNoConstruction(waiting, bars);
    waiting.RemoveAll();
    ProcessBarsToSplit(bars, waiting);
    if (_options.trackPendingElements) {
      MergedTipCollector mergedTips;
      _overlay.AddObserver(&mergedTips);
      const HRESULT code = _clusterManager->ProcessPending();
      _overlay.RemoveObserver(&mergedTips);
      ThrowIfFailed(code);
      mergedTips.CollectTriangles(waiting);
    }
    for (QORPolyOverlayTriangle* triangle : waiting) triangles.Insert(triangle);
  }
}

/// `bars` receives the sides of the triangles that carry tips.
void ContactOperators::ResolveTriangleContactsIntersectionsNoConstruction(const TriangleSet& triangles,
                                                                          BarSet& bars) {
  std::vector<QORPolyOverlayTriangle*> withBars;
  for (QORPolyOverlayTriangle* triangle : triangles)
    if (triangle->segments && IsOurs(triangle)) withBars.push_back(triangle);
  auto found = RunElementPass<NoConstructionContext, QORPolyOverlayTriangle>(_overlay, withBars,
                                                                             ResolveTriangleNoConstruction);
  SortUnique(found.barsToRemove, ElementLess);
  for (QORPolyOverlayBar* bar : found.barsToRemove) ThrowIfFailed(_overlay.RemoveBar(bar));

  std::sort(found.tipsOnBars.begin(), found.tipsOnBars.end(), [](const TipOnBar& a, const TipOnBar& b) {
    return std::pair(a.bar->id, a.tip->id) < std::pair(b.bar->id, b.tip->id);
  });
  for (const TipOnBar& place : found.tipsOnBars) {
    if (!place.bar->IsLive() || !place.tip->IsLive()) continue;
    QORPolyOverlayPoint* point = nullptr;
    ThrowIfFailed(AddPointOnElement(_overlay, place.tip, place.bar, false, place.weights, point));
    if (point) bars.Insert(place.bar);
  }

  for (const QORPolyOverlayTriangle* triangle : triangles)
    for (int side = 0; side < 3; ++side)
      if (QORPolyOverlayBar* bar = FindTriangleBar(triangle, side); bar && bar->points && IsOurs(bar))
        bars.Insert(bar);
}

/// Leaves the triangles in the set that got an image. What cannot be drawn or has no place on the other side
/// is left to the next search.
void ContactOperators::TransferBarThroughPatchesNoConstruction(TriangleSet& triangles) {
  std::vector<QORPolyOverlayTriangle*> withPatches;
  for (QORPolyOverlayTriangle* triangle : triangles) {
    if (!triangle->patches || !IsOurs(triangle)) continue;
    for (int side = 0; side < 3; ++side) GetOrCreateTriangleBar(triangle, side);
    withPatches.push_back(triangle);
  }
  triangles.RemoveAll();

  const auto record = [&](QORPolyOverlayTriangle* triangle, TransferContext& context) {
    std::unique_ptr<QORPolyPolygon2D> polygon;
    TransferElement::RecordingTransfer transfer(_options.GetTolerance());
    if (!BuildCheckedTrianglePolygon(_overlay, triangle, polygon)) return;
    const HRESULT code = Poly::CodeOf([&] {
      _transferElement.TransferThroughPolygon(triangle, *polygon, transfer,
                                              [](const QORPolyOverlayPatch*) { return true; });
    });
    if (SUCCEEDED(code)) AppendAll(context.records, transfer.GetRecords());
  };
  auto all = RunElementPass<TransferContext, QORPolyOverlayTriangle>(_overlay, withPatches, record);
  const auto keyOf = [](const TransferElement::TransferRecord& entry) {
    return std::tuple(entry.target->GetDimension(), entry.target->id, entry.side->owner->id,
                      entry.side->support->id);
  };
  std::stable_sort(all.records.begin(), all.records.end(),
                   [&](const auto& a, const auto& b) { return keyOf(a) < keyOf(b); });

  BarSet bars;
  {
    const TransferElement::AffectedElementsObserver observer(_overlay, triangles, &bars);
    _transferElement.ReplayRecords(all.records);
  }
  ProcessBarsToSplit(bars, triangles);
}
