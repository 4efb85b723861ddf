// The first half of the triangulator's second stage: each touched triangle gets its triangulated drawing.

#include "QORPolyOverlayTriangulatorUpdateOperator.h"

#include "PolyExceptionHR.h"
#include "PolyForEachRange.h"
#include "PolyOverlayChartTriangulation.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCrossingSearch.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayGraphPolygon.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayNeedlessTips.h"
#include "PolyOverlayPermanentClusterManager.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTrackers.h"
#include "PolyOverlayTriangleChart.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBarIter2D.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyIntersection.h"
#include "QORPolyOverlayClusterGraph.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyOverlayTriangulatorTransferElement.h"
#include "QORPolyPolygon2D.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using UpdateOperator = QORPolyOverlayTriangulatorN::TriangulateAndUpdateOperator;

namespace {

constexpr double PolygonSearchCellSize = 0.05;
// The number of triangles without patches that make up one range of work in
// SubdivideLoneTriangles.
constexpr std::size_t PolygonsPerTask = 100;
/// So many triangles are drawn side by side before their drawings are used. The memory of these goes from one
/// batch to the next.
constexpr std::size_t PolygonsPerBatch = 384, PolygonsPerBatchTask = 24;

// A side counts only if it has a bar with points on it; a side without a bar is taken as uncut.
bool IsToBeCut(const QORPolyOverlayTriangle* triangle) {
  if (triangle->points) return true;
  for (int side = 0; side < 3; ++side)
    if (const QORPolyOverlayBar* bar = FindTriangleBar(triangle, side); bar && bar->points) return true;
  return false;
}

}  // namespace

// What passes from one triangle to the next on the road without the graph: buffers that are used
// again, and the two sets that tell later triangles what earlier ones have given them.
struct UpdateOperator::WorkingData {
  explicit WorkingData(const QORPolyExactArithmetic& arithmetic)
      : search(arithmetic, PolygonSearchCellSize) {}

  CrossingSearch search;
  QORPolyPolygon2D scratch;
  std::unique_ptr<QORPolyPolygon2D> spare;  ///< a drawing whose memory is free for the next one
  /// The images that triangles have got of the diagonals of others. They are wishes: one that is in the way
  /// goes.
  KeySet<QORPolyOverlayBar*> candidates;
  // Patches that need no transfer any more. After its transfer a triangle marks all patches it
  // then has, so that its mate does not carry the same contact back.
  Marks carriedPatches;
};

/// Watches what the transfer from one triangle adds elsewhere, and notes what must not stay.
class UpdateOperator::ElementObserver : public ScopedObserver {
 public:
  ElementObserver(QORPolyBodyOverlay& overlay, const QORPolyOverlayTriangle* triangle,
                  KeySet<QORPolyOverlayBar*>& candidates)
      : ScopedObserver(overlay), _triangle(triangle), _candidates(candidates) {}

  // Segments go first: nothing here takes a segment out of its set, so one that went together with
  // a bar would leave a stale pointer. The loop over the bars ends because the overlay reports
  // each removal to RemoveBar below, which shortens the set; an index running upwards would skip
  // bars.
  void RemoveUnwanted() {
    for (QORPolyOverlaySegment* segment : _unwantedSegments) _overlay.RemoveSegment(segment);
    while (!_unwantedBars.IsEmpty()) _overlay.RemoveBar(_unwantedBars[0]);
  }

 private:
  // Keeps both sets free of pointers to removed bars. The candidates outlive this observer, so a
  // stale one would be met when a later triangle is drawn.
  void RemoveBar(QORPolyOverlayBar* bar) override {
    _unwantedBars.Remove(bar);
    _candidates.Remove(bar);
  }

  /// An image along a side of its triangle would lie on top of the pieces of that side.
  void AddSegment(QORPolyOverlaySegment* segment) override {
    if (!segment->IsExplicitLink()) {
      if (HasImplicitCounterpart(segment->side[0].support) ||
          HasImplicitCounterpart(segment->side[1].support))
        _unwantedSegments.Insert(segment);
      return;
    }
    // In an explicit link, side 0 is the implicit element and side 1 the mesh element that carries
    // it. A new bar across the inside of another triangle becomes a candidate; one that lies along
    // a bar is unwanted. Bars on the observed triangle itself are left alone.
    QORPolyOverlayBar* bar = GetBarOfSide(&segment->side[0]);
    const QORPolyOverlayElement* host = segment->side[1].support;
    if (bar && !IsSameOrSubElement(host, _triangle))
      (host->IsTriangle() ? _candidates : _unwantedBars).Insert(bar);
  }

  const QORPolyOverlayTriangle* _triangle;
  KeySet<QORPolyOverlayBar*>& _candidates;
  KeySet<QORPolyOverlayBar*> _unwantedBars;
  KeySet<QORPolyOverlaySegment*> _unwantedSegments;
};

// The needless tips must go between the two halves, when the pieces are known but not yet written.
// Triangles with patches or with mates in a cluster are left out, since a tip dropped on one side
// only would make the two sides differ. With an observer the step is skipped altogether.
void UpdateOperator::Run() {
  if (_permanentClusters) _permanentClusters->StopObserving();
  BuildAndTriangulatePolygons();
  if (_options.flatness > 0 && !_observer)
    RemoveNeedlessTips(_overlay, _subdivisions, _options.flatness, [this](const auto* triangle) {
      return !triangle->patches && !_inCluster.Has(triangle) && !HasPermanentMate(triangle);
    });
  UpdateOverlay();
}

// Without an operand the elements of all operands are ours.
bool UpdateOperator::IsOurs(const QORPolyOverlayElement* element) const {
  return !_operand || element->GetOperand() == _operand;
}

void UpdateOperator::BuildAndTriangulatePolygons() {
  // A bar with points cuts every triangle beside it, also one that has no record in the overlay
  // yet. The records are made first, because the loops below visit only triangles that have one.
  const auto hasPoints = [](const QORPolyOverlayBar* bar) { return bar->points != nullptr; };
  ThrowIfFailed(_operand ? AddTrianglesIncidentToBars(_operand, hasPoints)
                         : AddTrianglesIncidentToBars(_overlay, hasPoints));
  if (UsesBarGraph()) {
    BuildAndTriangulatePolygonsBarGraph();
    if (!_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::PermanentCCOrder))
      RemoveChildConformalContact();
    return;
  }

  WorkingData data(*_overlay.GetArithmetic());
  // Whether a triangle is to be cut is asked when its turn comes, so points that earlier triangles
  // have transferred to it count as well. The triangles without patches are only listed here and
  // drawn after the loop, when the overlay no longer changes under the threads.
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
    if (IsOurs(triangle) && !triangle->polygon && IsToBeCut(triangle))
      BuildAndTriangulatePolygon(triangle, data);
  SubdivideLoneTriangles();
}

/// Triangles without patches owe nothing to each other, so they are drawn side by side. Only their pieces are
/// kept: a drawing takes several kilobytes.
void UpdateOperator::SubdivideLoneTriangles() {
  if (_subdivisions.empty()) return;
  // The caller's function need not bear several threads.
  std::vector<QORMathPoint> positions;
  if (_tipPosition && *_tipPosition)
    for (const QORPolyOverlayTip* tip : _overlay.Tips()) {
      // The table is indexed by the id of the tip and grows to twice the id: a tip with id 100
      // makes 200 entries, enough for ids up to 199.
      if (positions.size() <= tip->id) positions.resize(2 * tip->id);
      positions[tip->id] = (*_tipPosition)(*tip);
    }
  const TipPosition lookUp = [&](const QORPolyOverlayTip& tip) { return positions[tip.id]; };
  const TipPosition* const tipPosition = positions.empty() ? _tipPosition : &lookUp;

  // Each range has its own drawing, used again from triangle to triangle, and writes only to the
  // pieces of its own subdivisions. The overlay and the table of positions are shared and must
  // only be read here.
  const auto subdivide = [&](std::size_t begin, std::size_t end, unsigned) {
    std::unique_ptr<QORPolyPolygon2D> polygon;
    for (Subdivision& subdivision : std::span(_subdivisions).subspan(begin, end - begin)) {
      if (!BuildCheckedTrianglePolygon(_overlay, subdivision.triangle, polygon)) ThrowExceptionHR(E_FAIL);
      TriangulatePolygon(_overlay, subdivision.triangle, *polygon, tipPosition);
      subdivision.pieces = CollectPieces(*polygon);
    }
  };
  Poly::ForEachRange(_subdivisions.size(), PolygonsPerTask, subdivide, _overlay.GetThreadMode());
}

// Draws a triangle at once if it has patches or if there is an observer; otherwise it only lists
// it for SubdivideLoneTriangles. The corner tips must exist in either case, and with patches the
// bars of the sides too.
void UpdateOperator::BuildAndTriangulatePolygon(QORPolyOverlayTriangle* triangle, WorkingData& data) {
  for (int i = 0; i < 3; ++i)
    if (!GetOrCreateTriangleTip(triangle, i) || (triangle->patches && !GetOrCreateTriangleBar(triangle, i)))
      ThrowExceptionHR(E_FAIL);
  if (!triangle->patches && !_observer) {
    GetMainTriangleDirection(triangle);  // It is cached in the record, which the threads only read.
    _subdivisions.push_back({triangle, {}});
    return;
  }
  // Crossing candidates have to go before the drawing is built, since a drawing that fails its
  // check ends in an exception.
  RemoveCrossingBars(triangle, data);
  triangle->polygon = std::move(data.spare);
  if (!BuildCheckedTrianglePolygon(_overlay, triangle, triangle->polygon)) ThrowExceptionHR(E_FAIL);
  TriangulateTrianglePolygon(_overlay, triangle, _tipPosition);
  if (triangle->patches) CarryPatches(triangle, data);
  // Here the drawing stays in the triangle, where UpdateOverlay finds it and hands it to the
  // observer or to the rebuilding of patches.
  if (_observer || _options.runPrePass) return;
  // Nobody asks for the drawing again.
  _patchedSubdivisions.push_back({triangle, CollectPieces(*triangle->polygon)});
  data.spare = std::move(triangle->polygon);
}

/// Of two bars that meet, the candidate goes; of two candidates, the older one. Failures are left to the
/// check of the drawing.
void UpdateOperator::RemoveCrossingBars(QORPolyOverlayTriangle* triangle, WorkingData& data) {
  // The search for crossings is costly, so it is made only if at least one candidate lies on this
  // triangle.
  bool hasCandidate = false;
  for (const QORPolyCosegment* side : triangle->Segments())
    hasCandidate |= data.candidates.Contains(GetBarOfSide(side->GetMate()));
  data.scratch.Clear();
  if (!hasCandidate || !BuildTriangleSimplePolygon(triangle, data.scratch, true, nullptr, nullptr)) return;

  KeySet<QORPolyOverlayBar*> chosen;
  data.search.Run(data.scratch,
                  [&](const QORPolyBar2D* first, const QORPolyBar2D* second, const QORPolyIntersection&) {
                    QORPolyOverlayBar* a = Poly::GetAttribute<QORPolyOverlayBar>(first);
                    QORPolyOverlayBar* b = Poly::GetAttribute<QORPolyOverlayBar>(second);
                    const bool isA = data.candidates.Contains(a), isB = data.candidates.Contains(b);
                    // A pair of which one bar is already chosen is settled. If a has id 7 and b id
                    // 9 and both are candidates, a goes; if only b is a candidate, b goes. Two
                    // bars that are no candidates are left as they are.
                    if ((isA || isB) && !chosen.Contains(a) && !chosen.Contains(b))
                      chosen.Insert(isA && (!isB || a->id <= b->id) ? a : b);
                  });
  // Removal waits until the search has ended, because the drawing still refers to the bars. No
  // observer is at work here, so the candidate is taken out of the set by hand.
  for (QORPolyOverlayBar* bar : chosen) {
    data.candidates.Remove(bar);
    _overlay.RemoveBar(bar);
  }
}

// An edge of the drawing without an attribute is a diagonal that the triangulation has added. It
// gets a bar of the overlay first, so that the transfer can carry it to the mates like the other
// bars.
void UpdateOperator::CarryPatches(QORPolyOverlayTriangle* triangle, WorkingData& data) {
  for (QORPolyBarIter2D drawn(*triangle->polygon); !drawn.End(); ++drawn) {
    if (Poly::GetAttribute(*drawn)) continue;
    QORPolyOverlayTip* start = Poly::GetAttribute<QORPolyOverlayTip>(Poly::StartVertex(*drawn));
    QORPolyOverlayTip* end = Poly::GetAttribute<QORPolyOverlayTip>(Poly::EndVertex(*drawn));
    QORPolyOverlayBar* diagonal = nullptr;
    const HRESULT code = GetOrAddBarBetweenTips(_overlay, start, end, diagonal, triangle, true);
    if (!diagonal) ThrowExceptionHR(FirstFailure(code, E_FAIL));
    Poly::SetAttribute(*drawn, diagonal);
  }

  // Created after the triangle's own diagonals, so that it sees only what the transfer adds. The
  // unwanted elements are removed when the transfer is complete, not while it is running.
  ElementObserver observer(_overlay, triangle, data.candidates);
  TransferElement::DirectTransfer transfer(_transferElement);
  const auto isToBeCarried = [&](const QORPolyOverlayPatch* patch) {
    return !data.carriedPatches.Has(patch) && patch->side[0].support->IsTriangle() &&
           patch->side[1].support->IsTriangle();
  };
  _transferElement.TransferThroughPolygon(triangle, *triangle->polygon, transfer, isToBeCarried);
  observer.RemoveUnwanted();
  for (const QORPolyCopatch* side : triangle->Patches()) data.carriedPatches.Set(side->GetPatch());
}

// ---- The road by the graph of bars

void UpdateOperator::BuildAndTriangulatePolygonsBarGraph() {
  // The triangles are listed and their corner tips made before the graph is initialised, so that
  // it starts from the complete set of tips.
  std::vector<QORPolyOverlayTriangle*> triangles;
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles()) {
    if (!IsOurs(triangle) || !IsToBeCut(triangle)) continue;
    for (int corner = 0; corner < 3; ++corner)
      if (!GetOrCreateTriangleTip(triangle, corner)) ThrowExceptionHR(E_FAIL);
    triangles.push_back(triangle);
  }
  QORPolyOverlayClusterGraph graph(_overlay, _clusterManager);
  ThrowIfFailed(graph.Initialisation());
  CrossingSearch search(*_overlay.GetArithmetic(), PolygonSearchCellSize);
  Marks done;
  std::vector<std::unique_ptr<QORPolyPolygon2D>> spare;
  for (std::size_t first = 0; first < triangles.size(); first += PolygonsPerBatch) {
    // The last batch may be shorter: 1000 triangles give batches of 384, 384 and 232.
    const auto batch =
        std::span(triangles).subspan(first, std::min(PolygonsPerBatch, triangles.size() - first));
    DrawBatch(batch, done, spare);
    // This part runs one triangle at a time, because each adds its diagonals to the graph and
    // later ones are drawn with them.
    for (QORPolyOverlayTriangle* triangle : batch) {
      // Already set means that the triangle has got its drawing from a mate in its cluster. That
      // drawing stays in the triangle, and UpdateOverlay replaces the triangle from there.
      if (!done.Set(triangle)) continue;
      TriangulateWithGraph(triangle, graph, search);
      if (_options.perTriangleBarGraphStep && _permanentClusters) SharePolygonWithCluster(triangle, done);
      if (_observer || (_options.runPrePass && triangle->patches)) continue;
      _subdivisions.push_back({triangle, CollectPieces(*triangle->polygon)});
      spare.push_back(std::move(triangle->polygon));
    }
  }
}

/// Draws those that have no drawing from their cluster yet. A drawing that is no subdivision as it stands is
/// mended when its turn comes.
void UpdateOperator::DrawBatch(std::span<QORPolyOverlayTriangle* const> batch, const Marks& done,
                               std::vector<std::unique_ptr<QORPolyPolygon2D>>& spare) {
  // The free drawings are handed out before the threads start, since the list is shared. Triangles
  // that get none start from a null pointer.
  for (QORPolyOverlayTriangle* triangle : batch) {
    if (spare.empty()) break;
    if (done.Has(triangle) || triangle->polygon) continue;
    triangle->polygon = std::move(spare.back());
    spare.pop_back();
  }
  const auto draw = [&](std::size_t begin, std::size_t end, unsigned) {
    for (QORPolyOverlayTriangle* triangle : batch.subspan(begin, end - begin))
      if (!done.Has(triangle) && !BuildCheckedTrianglePolygon(_overlay, triangle, triangle->polygon))
        triangle->polygon.reset();
  };
  Poly::ForEachRange(batch.size(), PolygonsPerBatchTask, draw, _overlay.GetThreadMode());
}

/// Triangulates the drawing of a triangle along the bars of the graph, and adds the new bars to it.
void UpdateOperator::TriangulateWithGraph(QORPolyOverlayTriangle* triangle, QORPolyOverlayClusterGraph& graph,
                                          CrossingSearch& search) {
  BuildTrianglePolygonFromGraph(_overlay, triangle, graph, search);
  TriangulateTrianglePolygon(_overlay, triangle, _tipPosition);
  const auto nodeOf = [&](const QORPolyVertex2D* vertex) {
    return graph.GetNode(Poly::GetAttribute<QORPolyOverlayTip>(vertex));
  };
  // Edges without an attribute are the new diagonals. They enter the graph as edges between the
  // nodes of their tips, and no bar is made in the overlay here, unlike in CarryPatches.
  for (QORPolyBarIter2D drawn(*triangle->polygon); !drawn.End(); ++drawn) {
    if (Poly::GetAttribute(*drawn)) continue;
    const int start = nodeOf(Poly::StartVertex(*drawn)), end = nodeOf(Poly::EndVertex(*drawn));
    graph.AddEdge(start, end);
  }
}

/// A member whose tips differ, because some have been merged there, is drawn by itself.
void UpdateOperator::SharePolygonWithCluster(QORPolyOverlayTriangle* triangle, Marks& done) {
  for (const auto& member : _permanentClusters->GetTriangleCluster(triangle)) {
    QORPolyOverlayTriangle* mate = member.element->AsTriangle();
    if (done.Has(mate) || !IsOurs(mate) || !TransferTrianglePolygon(triangle, mate, member.GetOrientation()))
      continue;
    // Marking the mate as done keeps the caller from drawing it again. _inCluster later keeps both
    // from losing tips as needless and puts their children among those of clusters; a triangle
    // that could share with nobody is not marked here.
    done.Set(mate);
    _inCluster.Set(mate);
    _inCluster.Set(triangle);
  }
}

void UpdateOperator::RemoveChildConformalContact() {
  // A segment goes if its second side is implicit, or if it joins two tips and its first side is
  // implicit. The link of an implicit bar to an explicit host therefore stays, as its implicit
  // element is on side 0 and it does not join two tips.
  for (QORPolyOverlaySegment* segment : _overlay.Segments())
    if (segment->side[1].support->IsImplicit() ||
        (segment->IsBetweenTips() && segment->side[0].support->IsImplicit()))
      ThrowIfFailed(_overlay.RemoveSegment(segment));
}
