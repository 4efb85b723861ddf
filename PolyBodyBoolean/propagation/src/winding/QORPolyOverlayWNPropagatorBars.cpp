// Carrying the numbers around bars. A walk starts in one region, crosses the triangles on the bar in their
// turning order, and has to arrive with the numbers that are known for the region where it ends.

#include <algorithm>
#include <span>

#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayPropagationDebugObserver.h"
#include "PolyOverlaySeeding.h"
#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolySmallVector.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

namespace {

/// The edge of the mesh's triangle that lies on the bar.
int EdgeOnBar(const OrientedTriangle& triangle) { return triangle.code & OrientedTriangle::RotationMask; }

/// Returns true if the triangles (a, b, p) and (a, b, q) lie on the same side of their bar, and the smaller
/// one within the distance of the other one's plane.
bool AreOnEachOther(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& p,
                    const QORMathPoint& q, double distance) {
  const QORMathVector bar = b - a, normalP = bar ^ (p - a), normalQ = bar ^ (q - a);
  const double length = bar.Norm(), heights = std::max(normalP.Norm(), normalQ.Norm());
  return normalP * normalQ > 0 && (normalP ^ normalQ).Norm() <= distance * length * heights;
}

}  // namespace

/// Fills the bar list with the accepted triangles around the bar (a, b) of the face, but for one of that
/// face.
void QORPolyOverlayWNPropagator::CollectBarList(Face* face, int a, int b, int skippedTriangle) {
  _barList.clear();
  for (const OrientedTriangle& around : EdgeOrbit(face, a, b)) {
    if (around.face == face && around.triangle == skippedTriangle) continue;
    if (Accepts(around.face, around.triangle)) _barList.push_back(around);
  }
}

/// Walks around the first edge of a resolved triangle, which is not reversed, from its back to its front.
HRESULT QORPolyOverlayWNPropagator::ProcessBar(const OrientedTriangle& reference, const Region& back,
                                               const Region& front) {
  CollectBarList(reference.face, reference.vertex[0], reference.vertex[1], reference.triangle);
  bool isHandled = false;
  HRESULT code = _surface < 0 ? S_OK : ProcessBarOfSurface(reference, back, front, isHandled);
  if (isHandled) return code;
  if (_barList.empty()) {
    if (_numbersVolumes) UniteVolumeIndices(back.volume, front.volume);
    if (RefuseBorders && Contradict(back, front)) code = E_ABORT;
  } else if (_barList.size() == 1) {
    const OrientedTriangle& other = _barList[0];
    code = CrossSingleTriangle(other.face, other.triangle, EdgeOnBar(other),
                               other.IsReversed() ? Back : Front, back, front);
  } else {
    code = WalkAroundBar(reference.GetExactPosition(0), reference.GetExactPosition(1),
                         reference.GetExactPosition(2), back, front, /*startsAtTriangle=*/true);
  }
  if (_debugObserver) _debugObserver->EndBar(code);
  return code;
}

/// Walks once around a bar at a seed, from the region that holds the reference point.
HRESULT QORPolyOverlayWNPropagator::ProcessBar(const SeedEdgeRecord& bar, const Point& seed,
                                               const Point& reference, const Region& region) {
  CollectBarList(bar.face, bar.seedVertex, bar.otherVertex, 0);
  const HRESULT code =
      _barList.empty() ? S_FALSE : WalkAroundBar(seed, bar.otherEnd, reference, region, region, false);
  if (_debugObserver) _debugObserver->EndBar(code);
  return code;
}

HRESULT QORPolyOverlayWNPropagator::WalkAroundBar(const Point& a, const Point& b, const Point& reference,
                                                  const Region& start, const Region& end,
                                                  bool startsAtTriangle) {
  const TrianglesAroundBarOrder order(_barList, a, b, reference);
  Turn turn;
  for (int i = 0; i < order.GetCount(); ++i) turn.push_back(order[i]);
  if (_parting != Nowhere)
    PartTouchingShells(a, b, startsAtTriangle ? &reference : nullptr, start, end, turn);

  Region region = start;
  for (std::size_t i = 0;; ++i) {
    const OrientedTriangle& crossed = turn[i];
    const Side side = crossed.IsReversed() ? Back : Front;
    if (const HRESULT code = CrossTriangle(crossed.face, crossed.triangle, EdgeOnBar(crossed), side, region);
        FAILED(code))
      return code;
    if (i + 1 == turn.size()) return CloseWalk(crossed.face, crossed.triangle, Opposite(side), region, end);
    if (_numbersVolumes)
      region.volume = GetOrCreateVolumeIndex(crossed.face, crossed.triangle, Opposite(side));
  }
}

/// Returns true if the triangle can be the next one that is met in the region, and steps through it.
bool QORPolyOverlayWNPropagator::FitsInTurn(const OrientedTriangle& met, Region& region) const {
  const Side side = met.IsReversed() ? Back : Front;
  if (IsResolved(met.face, met.triangle)) {
    Region known;
    ReadWindings(met.face, met.triangle, side, known);
    if (Contradict(known, region)) return false;
  } else if (EntersOverlap(met.face, met.triangle, side, region)) {
    return false;
  }
  for (const int operand : GetOperandsAt(met.face, met.triangle, region)) {
    const int jump = GetTriangleFirstWN(met.face, met.triangle, operand);
    region.Set(operand, region.Get(operand) + (side == Back ? jump : -jump));
  }
  return true;
}

/// Where two shells of an operand stand side by side, rounding decides which of their walls a turn around a
/// common bar meets first, and may decide otherwise at the next bar. Where the shells would overlap, walls
/// that lie on each other change places, but only when all is well after that. `reference` belongs to the
/// triangle from which the turn starts, and is null for other turns: walls that lie on it may come first or
/// last.
void QORPolyOverlayWNPropagator::PartTouchingShells(const Point& a, const Point& b, const Point* reference,
                                                    const Region& start, const Region& end,
                                                    Turn& turn) const {
  Region region = start;
  const auto fits = [&](const OrientedTriangle& met) { return FitsInTurn(met, region); };
  if (_parting == WhereShellsOverlap && std::ranges::all_of(turn, fits) && !Contradict(region, end)) return;

  const QORMathPoint ends[2] = {a.Get().GetApproximation(), b.Get().GetApproximation()};
  const auto areOnEachOther = [&](const QORMathPoint& p, const QORMathPoint& q) {
    return AreOnEachOther(ends[0], ends[1], p, q, _shellTolerance);
  };
  Turn onReference, others;
  for (const OrientedTriangle& met : turn) {
    const bool isOnReference =
        reference && areOnEachOther(reference->Get().GetApproximation(), met.GetPosition(2));
    (isOnReference ? onReference : others).push_back(met);
  }
  // Lets triangles that lie on each other change places until the first ones fit, as many as told.
  const auto arrange = [&](std::span<OrientedTriangle> part, std::size_t count) {
    for (auto next = part.begin(); count > 0; --count, ++next) {
      const auto found = std::find_if(next, part.end(), [&](const OrientedTriangle& met) {
        const bool mayBeNext =
            met.GetKey() == next->GetKey() || areOnEachOther(next->GetPosition(2), met.GetPosition(2));
        return mayBeNext && fits(met);
      });
      if (found == part.end()) return false;
      std::rotate(next, found, found + 1);
    }
    return true;
  };
  // Walls that face each other and only touch come first.
  for (std::size_t nbFirst = onReference.size() + 1; nbFirst-- > 0;) {
    Turn around = onReference, between = others;
    const std::span<OrientedTriangle> first(around.begin(), around.end()), last = first.subspan(nbFirst);
    region = start;
    if (!arrange(first, nbFirst) || !arrange({between.begin(), between.end()}, between.size()) ||
        !arrange(last, last.size()) || Contradict(region, end))
      continue;
    turn.clear();
    for (const OrientedTriangle& met : first.first(nbFirst)) turn.push_back(met);
    for (const OrientedTriangle& met : between) turn.push_back(met);
    for (const OrientedTriangle& met : last) turn.push_back(met);
    return;
  }
}

HRESULT QORPolyOverlayWNPropagator::CrossSingleTriangle(Face* face, int triangle, int edge, Side side,
                                                        const Region& start, const Region& end) {
  Region region = start;
  const HRESULT code = CrossTriangle(face, triangle, edge, side, region);
  return FAILED(code) ? code : CloseWalk(face, triangle, Opposite(side), region, end);
}

/// Steps through a triangle, beside one of its edges, from the region at `side`. The region's winding numbers
/// become those beyond it.
HRESULT QORPolyOverlayWNPropagator::CrossTriangle(Face* face, int triangle, int edge, Side side,
                                                  Region& region) {
  if (!face->IsUntouched()) face->SetTriangleBarMark(triangle, edge);
  if (_numbersVolumes) SetVolumeIndex(face, triangle, side, region.volume);
  return SetTriangleWindingNumbers(face, triangle, side, region);
}

HRESULT QORPolyOverlayWNPropagator::CloseWalk(Face* lastFace, int lastTriangle, Side farSide,
                                              const Region& reached, const Region& end) {
  if (_numbersVolumes) SetVolumeIndex(lastFace, lastTriangle, farSide, end.volume);
  return Contradict(reached, end) ? E_ABORT : S_OK;
}

/// Nothing touches the edge of an untouched face, so its first bar stands for all.
HRESULT QORPolyOverlayWNPropagator::ProcessFaceEdge(Face* face, const QORPolyEdge* edge, const Region& back,
                                                    const Region& front) {
  const QORIPolySurfaceVertexLine* const line = face->GetEdgeLineOfPolyEdge(edge);
  if (!line) return S_FALSE;
  const int first = line->GetFirstVertex();
  const EdgeTriangles onBar(face, line->GetSurfaceVertex(first),
                            line->GetSurfaceVertex(line->GetNextVertex(first)));
  if (onBar.empty()) return S_FALSE;
  OrientedTriangle reference = onBar[0];
  if (reference.IsReversed()) reference.Permute(1, 0, 2);
  return ProcessBar(reference, back, front);
}

HRESULT QORPolyOverlayWNPropagator::ProcessPendingFaces() {
  Region back, front;
  while (!_pendingFaces.empty()) {
    Face* const face = _pendingFaces.back();
    _pendingFaces.pop_back();
    ReadRegion(face, 0, Back, back);
    ReadRegion(face, 0, Front, front);
    for (const QORPolyEdge* edge : face->GetPolyFace()->GetEdges())
      if (const HRESULT code = ProcessFaceEdge(face, edge, back, front); FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT QORPolyOverlayWNPropagator::ProcessPendingTriangles() {
  Region back, front;
  while (!_pendingTriangles.empty()) {
    const auto [face, triangle] = _pendingTriangles.back();
    _pendingTriangles.pop_back();
    ReadRegion(face, triangle, Back, back);
    ReadRegion(face, triangle, Front, front);
    const PlainSheets& sheets = _sheets[face->id];
    if (const int sheet = sheets.GetSheet(triangle);
        sheet != PlainSheets::NoSheet && !_isSheetFilled[face->id][sheet])
      if (const HRESULT code = FillSheet(face, sheet, back, front); FAILED(code)) return code;

    for (int edge = 0; edge < 3; ++edge) {
      const int across = _plainBars[face->id].GetAcross(triangle, edge).triangle;
      if (sheets.GetSheet(across) != PlainSheets::NoSheet || face->TestTriangleBarMark(triangle, edge))
        continue;
      if (const HRESULT code = ProcessBar(OrientedTriangle(face, triangle, edge), back, front); FAILED(code))
        return code;
    }
  }
  return S_OK;
}

/// Gives all triangles of a sheet the regions of one of them. Only those on its rim have anything to hand on.
HRESULT QORPolyOverlayWNPropagator::FillSheet(Face* face, int sheet, const Region& back,
                                              const Region& front) {
  _isSheetFilled[face->id][sheet] = true;
  const PlainBars& bars = _plainBars[face->id];
  const PlainSheets& sheets = _sheets[face->id];
  TriangleStateTable& table = *face->GetTriangleStateTable();
  for (const int triangle : sheets.GetTriangles(sheet)) {
    Region beyond = back;
    if (FAILED(StoreRegion(face, triangle, Back, beyond)) || Contradict(beyond, front)) return E_ABORT;
    if (table.HasTriangleFlag(triangle)) {
      if (_numbersVolumes) SetVolumeIndex(face, triangle, Back, back.volume);
      if (_numbersVolumes) SetVolumeIndex(face, triangle, Front, front.volume);
      continue;
    }

    if (_numbersVolumes) face->volumePairs->SetFirst(triangle, back.volume);
    if (_numbersVolumes) face->volumePairs->SetSecond(triangle, front.volume);
    if (_flips) FlipOtherOperand(face, triangle);
    table.SetTriangleFlag(triangle);
    ++_nbResolved;
    const auto leaves = [&](int edge) {
      return sheets.GetSheet(bars.GetAcross(triangle, edge).triangle) != sheet;
    };
    if (leaves(0) || leaves(1) || leaves(2)) _pendingTriangles.emplace_back(face, triangle);
  }
  return S_OK;
}
