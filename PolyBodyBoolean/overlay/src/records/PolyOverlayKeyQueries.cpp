/*
 * Turns keys, which consist of a cell id and numbers within that cell, into vertex numbers,
 * further keys and coordinates, mostly without touching element records. The functions that take
 * an overlay look the cell up by its id and then work on the cell. For triangles a missing face is
 * handed on as null until GetTriangleVertices answers with E_FAIL. Functions with a reference in
 * their name also map the keys with GetPermanentRefKey.
 */
#include "PolyOverlayKeyQueries.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayPermanentClusters.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

// ---- Corners and edges

HRESULT GetTriangleVertices(const QORPolyOverlayFace* face, int triangle, int vertices[3]) {
  // The test for null stands here so that callers can pass on the result of a lookup unchecked.
  return face ? face->mesh->GetTriangle(triangle, vertices[0], vertices[1], vertices[2]) : E_FAIL;
}

HRESULT GetTriangleTipHandles(const QORPolyBodyOverlay& overlay, const Triangle& triangle, Tip tips[3]) {
  return GetTriangleTipHandles(overlay.GetFace(triangle.cellId), triangle.triangle, tips);
}

HRESULT GetTriangleTipHandles(const QORPolyOverlayFace* face, int triangle, Tip tips[3]) {
  int vertices[3] = {};
  const HRESULT code = GetTriangleVertices(face, triangle, vertices);
  // All three keys are written even on failure, then with vertex 0, so the caller does not read
  // old values.
  for (int i = 0; i < 3; ++i) tips[i] = SUCCEEDED(code) ? MakeTipKey(face, vertices[i]) : Tip(face, 0);
  return code;
}

HRESULT GetTriangleReferenceTipHandles(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                                       Tip tips[3]) {
  return GetTrianglePermanentRefKeys(overlay.GetFace(triangle.cellId), triangle.triangle, tips);
}

HRESULT GetTrianglePermanentRefKeys(const QORPolyOverlayFace* face, int triangle, Tip tips[3]) {
  // The early return also guards the next line: a null face has failed by then and is not asked
  // for its overlay.
  if (const HRESULT code = GetTriangleTipHandles(face, triangle, tips); FAILED(code)) return code;
  for (int i = 0; i < 3; ++i) tips[i] = GetPermanentRefKey(face->GetOverlay(), tips[i]);
  return S_OK;
}

HRESULT GetTriangleBarHandles(const QORPolyBodyOverlay& overlay, const Triangle& triangle, Bar bars[3]) {
  const QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
  int vertices[3] = {};
  if (const HRESULT code = GetTriangleVertices(face, triangle.triangle, vertices); FAILED(code)) return code;
  // Edge i joins corner i with the next one, and the remainder leads the last corner back to the
  // first: corners 4, 2, 7 give 4-2, 2-7 and 7-4.
  for (int i = 0; i < 3; ++i) {
    int orientation = 0;
    bars[i] = MakeBarKey(face, vertices[i], vertices[(i + 1) % 3], &orientation);
    // A negative orientation says that the key runs against the triangle, and the swap turns it
    // round. The ends then follow the triangle, but the key may differ from the one MakeBarKey
    // made.
    if (orientation < 0) std::swap(bars[i].vertex[0], bars[i].vertex[1]);
  }
  return S_OK;
}

HRESULT GetTriangleBarHandles(const QORPolyOverlayFace* face, int triangle, Bar bars[3]) {
  int vertices[3] = {};
  if (const HRESULT code = GetTriangleVertices(face, triangle, vertices); FAILED(code)) return code;
  // Here the keys stay as MakeBarKey made them, without the turn along the triangle that the
  // overload for an overlay applies.
  for (int i = 0; i < 3; ++i) bars[i] = MakeBarKey(face, vertices[i], vertices[(i + 1) % 3]);
  return S_OK;
}

HRESULT GetTriangleTipAndBarHandles(const QORPolyBodyOverlay& overlay, const Triangle& triangle, Bar bars[3],
                                    Tip tips[3]) {
  const QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
  // If this fails, tips holds keys with vertex 0 and bars is not written.
  if (const HRESULT code = GetTriangleTipHandles(face, triangle.triangle, tips); FAILED(code)) return code;
  return GetTriangleBarHandles(face, triangle.triangle, bars);
}

HRESULT CollectTrianglesReferenceBars(const QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles,
                                      KeySet<Bar>& bars, Poly::FunctionRef<bool(const Bar&)> accept) {
  for (const Triangle& triangle : triangles) {
    Bar edges[3];
    const HRESULT code = GetTriangleBarHandles(overlay.GetFace(triangle.cellId), triangle.triangle, edges);
    if (FAILED(code)) return code;
    // The filter sees the edge of the triangle itself, while the set receives its reference key.
    // Edges with a common reference therefore end up as one entry.
    for (const Bar& edge : edges)
      if (!accept || accept(edge)) bars.Insert(GetPermanentRefKey(overlay, edge));
  }
  return S_OK;
}

void GetTriangleKeysAroundVertex(const QORPolyOverlayFace* face, int vertex,
                                 std::vector<Triangle>& triangles) {
  // Earlier contents are dropped, so one vector can serve many calls. The face must not be null.
  triangles.clear();
  QORRawCollint facets;
  face->neighborhood->GetFacets(vertex, facets);
  for (const int triangle : facets) triangles.emplace_back(face, triangle);
}

QORPolyOverlayTriangle* GetOrCreateTriangle(QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
  return face ? face->GetOrAddTriangle(triangle.triangle) : nullptr;
}

// ---- Positions

QORMathPoint GetTipHandlePosition(const QORPolyBodyOverlay& overlay, const Tip& tip, HRESULT* status) {
  return GetCellVertexPosition(overlay.GetCell(tip.cellId), tip.vertex, status);
}

QORMathPoint GetCellVertexPosition(const QORPolyOverlayCell* cell, int vertex, HRESULT* status) {
  // A position is returned even on failure, so a caller that has to know the difference must pass
  // status.
  QORMathPoint position;
  const HRESULT code = cell ? cell->GetVertexPosition(vertex, position) : E_FAIL;
  if (status) *status = code;
  return position;
}

HRESULT GetTipPosition(const QORPolyBodyOverlay& overlay, const Tip& tip, QORMathPoint& position) {
  const QORPolyOverlayCell* const cell = overlay.GetCell(tip.cellId);
  return cell ? cell->GetVertexPosition(tip.vertex, position) : E_FAIL;
}

HRESULT GetBarPositions(const QORPolyBodyOverlay& overlay, const Bar& bar, QORMathPoint& first,
                        QORMathPoint& second) {
  const QORPolyOverlayCell* const cell = overlay.GetCell(bar.cellId);
  // A cell of dimension 0 is a vertex and has no bars.
  if (!cell || cell->GetDimension() == 0) return E_FAIL;
  // The first end is read in a statement of its own, because the arguments of a call have no fixed
  // order. The second end is read even if the first has failed.
  const HRESULT ofFirst = cell->GetVertexPosition(bar.vertex[0], first);
  return FirstFailure(ofFirst, cell->GetVertexPosition(bar.vertex[1], second));
}

double GetBarSquareLength(const QORPolyBodyOverlay& overlay, const Bar& bar) {
  QORMathPoint first, second;
  GetBarPositions(overlay, bar, first, second);
  // The result is a square: a bar of length 3 gives 9, and limits compared with it must be squared
  // too.
  return first.SquareDistanceTo(second);
}

HRESULT GetTriangleVerticesAndPositions(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                                        int vertices[3], QORMathPoint positions[3]) {
  return GetTriangleVerticesAndPositions(overlay.GetFace(triangle.cellId), triangle.triangle, vertices,
                                         positions);
}

HRESULT GetTriangleVerticesAndPositions(const QORPolyOverlayFace* face, int triangle, int vertices[3],
                                        QORMathPoint positions[3]) {
  HRESULT code = GetTriangleVertices(face, triangle, vertices);
  // The loop stops at the first corner that fails, and the positions after it are not written.
  for (int i = 0; i < 3 && SUCCEEDED(code); ++i) code = face->GetVertexPosition(vertices[i], positions[i]);
  return code;
}

HRESULT GetTrianglePositions(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                             QORMathPoint positions[3]) {
  const QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
  // The mesh gives all three points at once, so no vertex numbers are needed on the way.
  return face ? face->mesh->GetTrianglePoints(triangle.triangle, positions[0], positions[1], positions[2])
              : E_FAIL;
}

}  // namespace PolyOverlay
