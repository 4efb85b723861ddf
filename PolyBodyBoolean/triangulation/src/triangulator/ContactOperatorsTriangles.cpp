// The stages of the contact operators that work inside triangles.

#include "QORPolyOverlayTriangulatorContactOperators.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "PolyForEachRange.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCrossingSearch.h"
#include "PolyOverlayCrossings.h"
#include "PolyOverlayElementLookups.h"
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
using ContactOperators = QORPolyOverlayTriangulatorN::ContactOperators;

namespace {

constexpr double FirstSearchCellSize = 0.1;
constexpr double TriangleSearchCellSize = 0.05;
constexpr std::size_t TrianglesPerTask = 100;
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
  HRESULT Run(TriangleSet& triangles) {
    HRESULT code = triangles.IsEmpty() ? SearchAll() : SearchGiven(triangles);
    triangles.RemoveAll();
    for (int round = 0; SUCCEEDED(code); ++round) {
      code = round < MaxRounds ? RunRound(triangles) : E_FAIL;
      if (_bars.IsEmpty() && _joinedTips.IsEmpty()) break;
    }
    return code;
  }

 private:
  HRESULT ProcessTriangleCrossings(QORPolyOverlayTriangle* triangle, bool snapToEnds) {
    if (!_operators.IsOurs(triangle) || !triangle->segments) return S_OK;
    if (_overlay.GetNbImplicitTips() > _operators._options.newTipLimit) return E_FAIL;
    _polygon.Clear();
    const HRESULT code = BuildTriangleSimplePolygon(triangle, _polygon, true, nullptr, &_vertices);
    return FAILED(code)
               ? code
               : ResolveTriangleCrossings(_overlay, _polygon, _search, _bars, _joinedTips, snapToEnds);
  }

  HRESULT SearchAll() {
    for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
      if (const HRESULT code = ProcessTriangleCrossings(triangle, false); FAILED(code)) return code;
    return S_OK;
  }

  HRESULT SearchGiven(const TriangleSet& triangles) {
    for (QORPolyOverlayTriangle* triangle : triangles) {
      if (const HRESULT code = ProcessTriangleCrossings(triangle, false); FAILED(code)) return code;
      for (int side = 0; side < 3; ++side)
        if (QORPolyOverlayBar* bar = FindTriangleBar(triangle, side); bar && HasImplicitCounterpart(bar))
          _bars.Insert(bar);
    }
    return S_OK;
  }

  HRESULT RunRound(TriangleSet& visited) {
    TriangleSet triangles;
    HRESULT code = _operators.ProcessBarsToSplit(_bars, triangles);
    if (SUCCEEDED(code)) code = MergeTips();
    _mergedTips.CollectTriangles(triangles);
    _mergedTips.Clear();
    for (QORPolyOverlayTriangle* triangle : triangles) {
      if (FAILED(code)) break;
      if (!triangle->IsLive()) continue;
      visited.Insert(triangle);
      code = ProcessTriangleCrossings(triangle, true);
    }
    return code;
  }

  /// Two tips at one place of a triangle have to become one, whether or not the cluster manager keeps a
  /// queue.
  HRESULT MergeTips() {
    const BarSetObserver observer(_overlay, _bars);
    const HRESULT code = _operators._options.trackPendingElements
                             ? _operators._clusterManager->ProcessPending()
                             : MergeMatchingTips(_overlay, _joinedTips);
    _joinedTips.RemoveAll();
    return code;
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
  constexpr std::int64_t LeastGrowth = 20000;
  _pointLimit = std::int64_t{options.pointGrowthLimit} * overlay.GetNbPoints() + LeastGrowth;
}

bool ContactOperators::IsOurs(const QORPolyOverlayElement* element) const {
  return !_operand || element->GetOperand() == _operand;
}

HRESULT ContactOperators::ProcessTriangleContacts() {
  const unsigned mode = _options.triangleContactMode;
  HRESULT code = mode & FirstIntersections ? ProcessFirstTrianglesIntersections() : S_OK;
  if (FAILED(code)) return code;
  if (!(mode & IntersectionsWithCompletion))
    return mode & IntersectionsWithoutConstruction ? ProcessTriangleContactsIntersectionsNoConstruction()
                                                   : code;

  TriangleSet triangles;
  if (code = ProcessTrianglesContactsIntersections(triangles); FAILED(code)) return code;
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
    if (IsOurs(triangle) && TriangleNeedsNewPass(triangle)) triangles.Insert(triangle);
  code = TransferBarThroughPatches(triangles);
  for (int round = 0; SUCCEEDED(code) && !triangles.IsEmpty(); ++round) {
    code = round < MaxRounds ? ProcessTrianglesContactsIntersections(triangles) : E_FAIL;
    if (SUCCEEDED(code)) code = TransferBarThroughPatches(triangles);
  }
  return code;
}

HRESULT ContactOperators::ProcessFirstTrianglesIntersections() {
  struct Task {
    std::vector<CrossingRecord> records;
    HRESULT code = S_OK;
  };
  std::vector<QORPolyOverlayTriangle*> triangles;
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
    if (IsOurs(triangle) && triangle->segments) triangles.push_back(triangle);
  std::vector<Task> tasks((triangles.size() + TrianglesPerTask - 1) / TrianglesPerTask);
  const auto runTask = [&](std::size_t begin, std::size_t end, unsigned) {
    Task& task = tasks[begin / TrianglesPerTask];
    CrossingSearch search(*_overlay.GetArithmetic(), FirstSearchCellSize);
    for (std::size_t i = begin; i < end && SUCCEEDED(task.code); ++i)
      task.code = FindTriangleCrossings(_overlay, search, triangles[i], task.records);
  };
  Poly::ForEachRange(triangles.size(), TrianglesPerTask, runTask, _overlay.GetThreadMode());

  std::vector<CrossingRecord> records;
  for (const Task& task : tasks) {
    if (FAILED(task.code)) return task.code;
    records.insert(records.end(), task.records.begin(), task.records.end());
  }
  std::stable_sort(records.begin(), records.end(), CrossingRecordLess);
  BarSet bars;
  for (const CrossingRecord& record : records)
    if (const HRESULT code = ApplyCrossingRecord(_overlay, record, bars); FAILED(code)) return code;
  return CompleteAndSplit(bars);
}

HRESULT ContactOperators::ProcessTrianglesContactsIntersections(TriangleSet& triangles) {
  return _overlay.GetNbTriangles() == 0 ? S_OK : CrossingRounds(*this).Run(triangles);
}

/// Gives what lies inside the patches of these triangles its image, and leaves the triangles in the set that
/// got one.
HRESULT ContactOperators::TransferBarThroughPatches(TriangleSet& triangles) {
  // All drawings are made first: an image may cross what its triangle has, until the next search.
  std::vector<std::pair<QORPolyOverlayTriangle*, std::unique_ptr<QORPolyPolygon2D>>> drawings;
  for (QORPolyOverlayTriangle* triangle : triangles) {
    if (!triangle->IsLive() || !triangle->patches || !IsOurs(triangle)) continue;
    std::unique_ptr<QORPolyPolygon2D>& polygon = drawings.emplace_back(triangle, nullptr).second;
    if (const HRESULT code = BuildCheckedTrianglePolygon(_overlay, triangle, polygon); FAILED(code))
      return code;
  }
  triangles.RemoveAll();

  BarSet newBars;
  {
    const TransferElement::AffectedElementsObserver observer(_overlay, triangles, &newBars);
    TransferElement::DirectTransfer transfer(_transferElement);
    for (auto& [triangle, polygon] : drawings) {
      const HRESULT code = _transferElement.TransferThroughPolygon(
          triangle, *polygon, transfer, [](const QORPolyOverlayPatch*) { return true; });
      if (FAILED(code)) return code;
      if (_overlay.GetNbImplicitTips() > _options.newTipLimit) return E_FAIL;
      polygon.reset();
    }
  }
  return ProcessBarsToSplit(newBars, triangles);
}

HRESULT ContactOperators::ProcessBarsToSplit(BarSet& bars, TriangleSet& trianglesAround) {
  if (bars.IsEmpty()) return S_OK;
  if (const HRESULT code = CompleteSetOfBarsToSplit(bars); FAILED(code)) return code;
  for (QORPolyOverlayBar* bar : bars)
    if (QORPolyOverlayElement* host = GetExplicitElement(bar);
        host && bar->points && !HasImplicitCounterpart(bar))
      CollectIncidentTriangles(host, trianglesAround);
  BarSet pieces;
  return SplitBars(bars, pieces);
}
