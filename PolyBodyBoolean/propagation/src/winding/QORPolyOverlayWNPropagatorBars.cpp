// Carrying the numbers around bars. A walk starts in one region, crosses the triangles on the bar in their
// turning order, and has to arrive with the numbers that are known for the region where it ends.

#include <algorithm>

#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayPropagationDebugObserver.h"
#include "PolyOverlaySeeding.h"
#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

namespace {

/// The edge of the mesh's triangle that lies on the bar.
int EdgeOnBar(const OrientedTriangle& triangle) { return triangle.code & OrientedTriangle::RotationMask; }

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
                         reference.GetExactPosition(2), back, front);
  }
  if (_debugObserver) _debugObserver->EndBar(code);
  return code;
}

/// Walks once around a bar at a seed, from the region that holds the reference point.
HRESULT QORPolyOverlayWNPropagator::ProcessBar(const SeedEdgeRecord& bar, const Point& seed,
                                               const Point& reference, const Region& region) {
  CollectBarList(bar.face, bar.seedVertex, bar.otherVertex, 0);
  const HRESULT code =
      _barList.empty() ? S_FALSE : WalkAroundBar(seed, bar.otherEnd, reference, region, region);
  if (_debugObserver) _debugObserver->EndBar(code);
  return code;
}

HRESULT QORPolyOverlayWNPropagator::WalkAroundBar(const Point& a, const Point& b, const Point& reference,
                                                  const Region& start, const Region& end) {
  const TrianglesAroundBarOrder order(_barList, a, b, reference);
  Region region = start;
  for (int i = 0;; ++i) {
    const OrientedTriangle& crossed = order[i];
    const Side side = crossed.IsReversed() ? Back : Front;
    if (const HRESULT code = CrossTriangle(crossed.face, crossed.triangle, EdgeOnBar(crossed), side, region);
        FAILED(code))
      return code;
    if (i + 1 == order.GetCount())
      return CloseWalk(crossed.face, crossed.triangle, Opposite(side), region, end);
    if (_numbersVolumes)
      region.volume = GetOrCreateVolumeIndex(crossed.face, crossed.triangle, Opposite(side));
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
