/*
 * Flattens the cells of an overlay or of one operand into vectors of triangle, bar and tip keys.
 * The lists are complete before they are returned, and the filter is asked about whole cells, not
 * about single keys. Triangles and bars of an overlay come operand by operand, its tips by rising
 * cell id. The last two functions use the same walks to update records instead of listing keys.
 */
#include "PolyOverlayIterators.h"

#include <cstdlib>

#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyCurveIterator.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyFacePlaces.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {
namespace {

void AppendTriangles(const QORPolyOverlayFace* face, std::vector<Triangle>& triangles) {
  for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
    triangles.emplace_back(face->id, triangle);
}

void AppendBars(const QORPolyOverlayEdge* edge, std::vector<Bar>& bars) {
  // Vertex 0 stands for no previous vertex, so the first vertex only starts the chain: an open
  // curve 1, 2, 3 gives the bars 1-2 and 2-3.
  int previous = 0;
  for (const int vertex : QORPolyCurveVertexIterator(*edge->curve)) {
    if (previous != 0) bars.emplace_back(edge->id, previous, vertex);
    previous = vertex;
  }
  const int first = edge->curve->GetFirstVertex();
  // A closed curve 1, 2, 3 still needs the bar 3-1. If the walk has already come back to the first
  // vertex, the second test prevents a bar with two equal ends.
  if (edge->curve->IsClosed() && previous != first) bars.emplace_back(edge->id, previous, first);
}

/// Appends the vertices that the cell owns.
void AppendTips(const QORPolyOverlayCell* cell, std::vector<Tip>& tips) {
  if (cell->AsVertex()) {
    // A vertex cell has a single tip, keyed with vertex number 0.
    tips.emplace_back(cell->id, 0);
  } else if (const QORPolyOverlayFace* const face = cell->AsFace()) {
    // An empty table is treated like a missing one, which saves the search for each vertex. A
    // vertex found in the table is left to another cell, so that it is not listed twice.
    const QORPolyFacePlaces* const places =
        face->vertexCells && !face->vertexCells->IsEmpty() ? face->vertexCells : nullptr;
    const QORPolyMeshImpl& mesh = *face->mesh;
    // Slots are numbered from 1 and can be vacant, hence the test of each one.
    for (int vertex = 1; vertex <= mesh.GetMaxVertexIndex(); ++vertex)
      if (mesh.GetVertexInSlot(vertex) && !(places && places->Find(vertex)))
        tips.emplace_back(face->id, vertex);
  } else if (const QORPolyOverlayEdge* const edge = cell->AsEdge(); edge && edge->curve) {
    // An edge owns an end of its curve only where the body has no vertex.
    const int start = edge->GetStartVertexCell() ? edge->curve->GetFirstVertex() : 0;
    // 0 matches no vertex of the curve and so excludes nothing. On a closed curve the start alone
    // is excluded. An open curve 1, 2, 3, 4 with a vertex cell at both ends gives 2 and 3.
    const int end = edge->GetEndVertexCell() && !edge->curve->IsClosed() ? edge->curve->GetLastVertex() : 0;
    for (const int vertex : QORPolyCurveVertexIterator(*edge->curve))
      if (vertex != start && vertex != end) tips.emplace_back(edge->id, vertex);
  }
}

/// Returns true if no face around the cell is touched, and so for a cell without faces.
bool HasUntouchedFacesOnly(QORPolyOverlayCell* cell) {
  // The error code carries the answer out of the iteration. A failure of the iteration itself
  // therefore also reads as touched.
  const auto check = [](const QORPolyOverlayFace* face) { return face->IsUntouched() ? S_OK : E_FAIL; };
  return SUCCEEDED(IterateOnIncidentFaceCells(cell, check));
}

}  // namespace

std::vector<QORPolyOverlayFace*> CollectFaceCells(const QORPolyBodyOverlay& overlay) {
  std::vector<QORPolyOverlayFace*> faces;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    faces.insert(faces.end(), operand->faces.begin(), operand->faces.end());
  return faces;
}

std::vector<QORPolyOverlayEdge*> CollectEdgeCells(const QORPolyBodyOverlay& overlay) {
  std::vector<QORPolyOverlayEdge*> edges;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    edges.insert(edges.end(), operand->edges.begin(), operand->edges.end());
  return edges;
}

std::vector<Triangle> BodyCellCursor(const QORPolyOverlayFace* face) {
  std::vector<Triangle> triangles;
  triangles.reserve(face->mesh->GetNbTriangles());
  AppendTriangles(face, triangles);
  return triangles;
}

std::vector<Triangle> OperandFaceCellIterator(const QORPolyOverlayOperand* operand) {
  std::vector<Triangle> triangles;
  for (const QORPolyOverlayFace* face : operand->faces) AppendTriangles(face, triangles);
  return triangles;
}

std::vector<Triangle> OverlayFaceIterator(const QORPolyBodyOverlay& overlay, CellFilter accept) {
  std::vector<Triangle> triangles;
  const std::vector<QORPolyOverlayFace*> faces = CollectFaceCells(overlay);
  // The first pass only sums up the sizes for the reservation. The filter is thus asked twice
  // about each face and has to give the same answer both times.
  std::size_t size = 0;
  for (const QORPolyOverlayFace* face : faces)
    if (accept(face)) size += face->mesh->GetNbTriangles();
  triangles.reserve(size);
  for (const QORPolyOverlayFace* face : faces)
    if (accept(face)) AppendTriangles(face, triangles);
  return triangles;
}

std::vector<Bar> BodyCellCursor(const QORPolyOverlayEdge* edge) {
  std::vector<Bar> bars;
  // An edge without a curve has no bars and gives an empty list.
  if (edge->curve) AppendBars(edge, bars);
  return bars;
}

std::vector<Bar> OverlayEdgeBarIterator(const QORPolyBodyOverlay& overlay, CellFilter accept) {
  std::vector<Bar> bars;
  for (const QORPolyOverlayEdge* edge : CollectEdgeCells(overlay))
    if (edge->curve && accept(edge)) AppendBars(edge, bars);
  return bars;
}

std::vector<Tip> OverlayTipIterator(const QORPolyBodyOverlay& overlay, CellFilter accept) {
  std::vector<Tip> tips;
  // This is only an estimate for the reservation. If the filter takes edges but no faces it is 0,
  // and the vector grows as needed.
  std::size_t most = 0;
  for (const QORPolyOverlayFace* face : CollectFaceCells(overlay))
    if (accept(face)) most += face->mesh->GetNbVertices();
  tips.reserve(most);
  // Cell ids start at 1, and an id may have no cell.
  for (unsigned id = 1; id <= overlay.GetMaxCellId(); ++id)
    if (const QORPolyOverlayCell* const cell = overlay.GetCell(id); cell && accept(cell))
      AppendTips(cell, tips);
  return tips;
}

std::vector<TipOrWholeCell> OverlayTipIteratorCellWholeProp(const QORPolyBodyOverlay& overlay,
                                                            CellFilter accept) {
  std::vector<TipOrWholeCell> items;
  std::vector<Tip> tips;
  for (unsigned id = 1; id <= overlay.GetMaxCellId(); ++id) {
    QORPolyOverlayCell* const cell = overlay.GetCell(id);
    if (!cell || cell->AsVolume() || !accept(cell)) continue;
    // Such a cell becomes one item instead of one for each vertex. Its vertex number 0 does not
    // tell it apart, since the tip of a vertex cell has 0 as well; only the flag does.
    if (HasUntouchedFacesOnly(cell)) {
      items.push_back({cell, 0, true});
      continue;
    }
    tips.clear();
    AppendTips(cell, tips);
    for (const Tip& tip : tips) items.push_back({cell, static_cast<int>(tip.vertex), false});
  }
  return items;
}

std::vector<Tip> OperandTipIterator(const QORPolyOverlayOperand* operand, CellFilter accept) {
  std::vector<Tip> tips;
  // The parameter is generic because the three containers hold pointers to different cell types.
  // The order here is faces, edges, vertices, not that of the ids.
  const auto appendAll = [&](const auto& cells) {
    for (const QORPolyOverlayCell* cell : cells)
      if (accept(cell)) AppendTips(cell, tips);
  };
  appendAll(operand->faces);
  appendAll(operand->edges);
  appendAll(operand->vertices);
  return tips;
}

HRESULT UseMultiplicityLayer(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    // Only untouched faces get their jump written to all their triangles. The first failure ends
    // the work, and the triangles set before it keep their new values.
    if (!face->IsUntouched()) continue;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      if (const HRESULT code = SetTriangleFirstWNs(face, triangle, face->jump); FAILED(code)) return code;
  }
  return S_OK;
}

void RefreshBarDirectionStep(QORPolyOverlayBar* bar) {
  for (const OrientedTriangle& around : EdgeTriangles(bar)) {
    QORPolyOverlayTriangle* const triangle = around.GetTriangle();
    // The absolute values let opposite directions match, so -5 on the triangle fits 5 on the bar.
    // Edges may have neighbours without a record, which are passed over. The result of the call is
    // not used.
    if (triangle && std::abs(triangle->GetDirection()) == std::abs(bar->GetDirection()))
      bar->GetSecondaryDirection();
  }
}

}  // namespace PolyOverlay
