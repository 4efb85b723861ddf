// The stages of the contact operators that work inside triangles.

#include "QORPolyOverlayTriangulatorContactOperators.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCrossingSearch.h"
#include "PolyOverlayCrossings.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementPass.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayMergedTipCollector.h"
#include "PolyOverlayTipMerging.h"
#include "PolyOverlayTrackers.h"
#include "PolyOverlayTriangleChart.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayClusterManager.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyOverlayTriangulatorTransferElement.h"
#include "QORPolyPolygon2D.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using ContactOperators = QORPolyOverlayTriangulatorN::ContactOperators;

namespace {

constexpr double FirstSearchCellSize = 0.1;
constexpr double TriangleSearchCellSize = 0.05;
/// Each round resolves what the rounding of the one before has caused. Two or three do it; this many never
/// end.
constexpr int MaxRounds = 100;

/// Keeps the set of bars to split true while tips are merged: it gets the bars whose cuts have changed.
class BarSetObserver : public ScopedObserver {
 public:
  BarSetObserver(QORPolyBodyOverlay& overlay, ContactOperators::BarSet& bars)
      : ScopedObserver(overlay), _bars(bars) {}

  void RemoveBar(QORPolyOverlayBar* bar) override { _bars.Remove(bar); }

  void AddSegment(QORPolyOverlaySegment* segment) override {
    QORPolyOverlayBar* const bars[2] = {GetBarOfSide(&segment->side[0]), GetBarOfSide(&segment->side[1])};
    if (segment->IsExplicitLink()) {
      if (bars[0] && bars[1]) _bars.Insert(bars[1]);
      return;
    }
    for (QORPolyOverlayBar* bar : bars)
      if (bar && bar->points) _bars.Insert(bar);
  }

 private:
  ContactOperators::BarSet& _bars;
};

/// Returns true unless the triangle is sure to have nothing inside a patch.
bool TriangleNeedsNewPass(const QORPolyOverlayTriangle* triangle) {
  if (!triangle->patches) return false;
  if (triangle->patches->GetNext()) return true;
  const QORPolyOverlayPatch* patch = triangle->patches->GetPatch();
  KeySet<const QORPolyOverlayElement*> onBorder;
  for (const QORPolyOverlaySegment* segment : patch->border)
    for (const int side : {0, 1}) {
      onBorder.Insert(segment->side[side].support);
      onBorder.Insert(segment->begin->side[side].support);
      onBorder.Insert(segment->end->side[side].support);
    }
  for (const QORPolyCosegment* side : triangle->Segments())
    if (!onBorder.Contains(side->GetMate()->support)) return true;
  for (const QORPolyCopoint* side : triangle->Points())
    if (!onBorder.Contains(side->GetMate()->support)) return true;
  return false;
}

}  // namespace

/// Searches triangles for crossings, splits the bars that cross, and searches the triangles around these
/// again.
class ContactOperators::CrossingRounds {
 public:
  explicit CrossingRounds(ContactOperators& operators)
      : _operators(operators),
        _overlay(operators._overlay),
        _search(*_overlay.GetArithmetic(), TriangleSearchCellSize) {
    _overlay.AddObserver(&_mergedTips);
  }
  CrossingRounds(const CrossingRounds&) = delete;
  CrossingRounds& operator=(const CrossingRounds&) = delete;
  ~CrossingRounds() { _overlay.RemoveObserver(&_mergedTips); }

  /// Starts with these triangles, or with all when there are none. Leaves those in the set that it came back
  /// to.
  void Run(TriangleSet& triangles) {
    if (triangles.IsEmpty())
      SearchAll();
    else
      SearchGiven(triangles);
    triangles.RemoveAll();
    int round = 0;
    do {
      if (round++ == MaxRounds) ThrowExceptionHR(E_FAIL);
      RunRound(triangles);
    } while (!_bars.IsEmpty() || !_joinedTips.IsEmpty());
  }

 private:
  void ProcessTriangleCrossings(QORPolyOverlayTriangle* triangle, bool snapToEnds) {
    if (!_operators.IsOurs(triangle) || !triangle->segments) return;
    if (_overlay.GetNbImplicitTips() > _operators._options.newTipLimit) ThrowExceptionHR(E_FAIL);
    _polygon.Clear();
    if (!BuildTriangleSimplePolygon(triangle, _polygon, true, nullptr, &_vertices)) ThrowExceptionHR(E_FAIL);
    ResolveTriangleCrossings(_overlay, _polygon, _search, _bars, _joinedTips, snapToEnds);
  }

  void SearchAll() {
    for (QORPolyOverlayTriangle* triangle : _overlay.Triangles()) ProcessTriangleCrossings(triangle, false);
  }

  void SearchGiven(const TriangleSet& triangles) {
    for (QORPolyOverlayTriangle* triangle : triangles) {
      ProcessTriangleCrossings(triangle, false);
      for (int side = 0; side < 3; ++side)
        if (QORPolyOverlayBar* bar = FindTriangleBar(triangle, side); bar && HasImplicitCounterpart(bar))
          _bars.Insert(bar);
    }
  }

  void RunRound(TriangleSet& visited) {
    TriangleSet triangles;
    _operators.ProcessBarsToSplit(_bars, triangles);
    MergeTips();
    _mergedTips.CollectTriangles(triangles);
    _mergedTips.Clear();
    for (QORPolyOverlayTriangle* triangle : triangles) {
      if (!triangle->IsLive()) continue;
      visited.Insert(triangle);
      ProcessTriangleCrossings(triangle, true);
    }
  }

  /// Two tips at one place of a triangle have to become one, whether or not the cluster manager keeps a
  /// queue.
  void MergeTips() {
    const BarSetObserver observer(_overlay, _bars);
    ThrowIfFailed(_operators._options.trackPendingElements ? _operators._clusterManager->ProcessPending()
                                                           : MergeMatchingTips(_overlay, _joinedTips));
    _joinedTips.RemoveAll();
  }

  ContactOperators& _operators;
  QORPolyBodyOverlay& _overlay;
  CrossingSearch _search;
  QORPolyPolygon2D _polygon;
  TipVertexMap _vertices;
  BarSet _bars;  ///< to be split
  KeySet<QORPolyOverlayPoint*> _joinedTips;
  MergedTipCollector _mergedTips;
};

ContactOperators::ContactOperators(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                                   const Options& options,
                                   std::shared_ptr<QORPolyOverlayClusterManager> clusterManager,
                                   TransferElement& transferElement)
    : _overlay(overlay),
      _operand(operand),
      _options(options),
      _clusterManager(std::move(clusterManager)),
      _transferElement(transferElement) {
  // Tips within a tolerance of each other give every bar near them a point for each. Cuts that come to an end
  // make about twice the points that there were.
  constexpr std::int64_t MostGrowth = 4, LeastGrowth = 20000;
  _pointLimit = MostGrowth * overlay.GetNbPoints() + LeastGrowth;
}

bool ContactOperators::IsOurs(const QORPolyOverlayElement* element) const {
  return !_operand || element->GetOperand() == _operand;
}

void ContactOperators::ProcessTriangleContacts() {
  const unsigned mode = _options.triangleContactMode;
  if (mode & FirstIntersections) ProcessFirstTrianglesIntersections();
  if (!(mode & IntersectionsWithCompletion)) {
    if (mode & IntersectionsWithoutConstruction) ProcessTriangleContactsIntersectionsNoConstruction();
    return;
  }

  TriangleSet triangles;
  ProcessTrianglesContactsIntersections(triangles);
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
    if (IsOurs(triangle) && TriangleNeedsNewPass(triangle)) triangles.Insert(triangle);
  TransferBarThroughPatches(triangles);
  for (int round = 0; !triangles.IsEmpty(); ++round) {
    if (round == MaxRounds) ThrowExceptionHR(E_FAIL);
    ProcessTrianglesContactsIntersections(triangles);
    TransferBarThroughPatches(triangles);
  }
}

void ContactOperators::ProcessFirstTrianglesIntersections() {
  struct Query {
    std::vector<CrossingRecord> records;
    std::unique_ptr<CrossingSearch> search;

    void Append(const Query& other) { AppendAll(records, other.records); }
  };
  std::vector<QORPolyOverlayTriangle*> triangles;
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
    if (IsOurs(triangle) && triangle->segments) triangles.push_back(triangle);
  Query found =
      RunElementPass<Query, QORPolyOverlayTriangle>(_overlay, triangles, [&](auto* triangle, Query& query) {
        if (!query.search)
          query.search = std::make_unique<CrossingSearch>(*_overlay.GetArithmetic(), FirstSearchCellSize);
        FindTriangleCrossings(_overlay, *query.search, triangle, query.records);
      });

  std::stable_sort(found.records.begin(), found.records.end(), CrossingRecordLess);
  BarSet bars;
  for (const CrossingRecord& record : found.records) ApplyCrossingRecord(_overlay, record, bars);
  CompleteAndSplit(bars);
}

void ContactOperators::ProcessTrianglesContactsIntersections(TriangleSet& triangles) {
  if (_overlay.GetNbTriangles() != 0) CrossingRounds(*this).Run(triangles);
}

/// Gives what lies inside the patches of these triangles its image, and leaves the triangles in the set that
/// got one.
void ContactOperators::TransferBarThroughPatches(TriangleSet& triangles) {
  // All drawings are made first: an image may cross what its triangle has, until the next search.
  std::vector<std::pair<QORPolyOverlayTriangle*, std::unique_ptr<QORPolyPolygon2D>>> drawings;
  for (QORPolyOverlayTriangle* triangle : triangles) {
    if (!triangle->IsLive() || !triangle->patches || !IsOurs(triangle)) continue;
    std::unique_ptr<QORPolyPolygon2D>& polygon = drawings.emplace_back(triangle, nullptr).second;
    if (!BuildCheckedTrianglePolygon(_overlay, triangle, polygon)) ThrowExceptionHR(E_FAIL);
  }
  triangles.RemoveAll();

  BarSet newBars;
  {
    const TransferElement::AffectedElementsObserver observer(_overlay, triangles, &newBars);
    TransferElement::DirectTransfer transfer(_transferElement);
    for (auto& [triangle, polygon] : drawings) {
      _transferElement.TransferThroughPolygon(triangle, *polygon, transfer,
                                              [](const QORPolyOverlayPatch*) { return true; });
      if (_overlay.GetNbImplicitTips() > _options.newTipLimit) ThrowExceptionHR(E_FAIL);
      polygon.reset();
    }
  }
  ProcessBarsToSplit(newBars, triangles);
}

void ContactOperators::ProcessBarsToSplit(BarSet& bars, TriangleSet& trianglesAround) {
  if (bars.IsEmpty()) return;
  CompleteSetOfBarsToSplit(bars);
  for (QORPolyOverlayBar* bar : bars)
    if (QORPolyOverlayElement* host = GetExplicitElement(bar);
        host && bar->points && !HasImplicitCounterpart(bar))
      CollectIncidentTriangles(host, trianglesAround);
  BarSet pieces;
  SplitBars(bars, pieces);
}
