/*
 * Runs an action over the cells of an overlay, an operand, an edge or a vertex. The walks differ
 * in how they gather their cells; ForEachCell then applies the filter and stops at the first
 * failure. The walks over operand faces go through a copied list, so an action may change the
 * operand's own list, but the cells still to come must stay alive.
 */
#include "PolyOverlayCellWalks.h"

#include "PolyOverlayEdgeOrbitFaceIterator.h"
#include "PolyOverlayIterators.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolyOverlayVolume.h"
#include "QORPolyVertexEdgeIterator.h"

namespace PolyOverlay {

namespace {

template <class Cells, class Filter, class Action>
HRESULT ForEachCell(const Cells& cells, const Filter& filter, const Action& action) {
  HRESULT result = S_OK;
  for (auto* const cell : cells) {
    // An empty filter accepts every cell, and a rejected cell keeps the last result. The caller
    // gets the code of the last action that ran, so S_FALSE neither stops the walk nor survives a
    // later S_OK. With no accepted cell the result is S_OK.
    if (!filter || filter(cell)) result = action(cell);
    if (FAILED(result)) break;
  }
  return result;
}

}  // namespace

HRESULT ForEachFace(const QORPolyBodyOverlay& overlay, FaceFilter filter, FaceAction action) {
  return ForEachCell(OperandFaceIterator(overlay), filter, action);
}

HRESULT ForEachFaceAll(const QORPolyBodyOverlay& overlay, FaceAction action) {
  return ForEachFace(overlay, {}, action);
}

HRESULT ForEachEdgeAll(const QORPolyBodyOverlay& overlay, EdgeAction action) {
  return ForEachCell(CollectEdgeCells(overlay), EdgeFilter(), action);
}

HRESULT ForEachOperandFace(const QORPolyOverlayOperand* operand, FaceAction action) {
  // The copy keeps the loop's iterators valid if the action adds or removes faces of this operand.
  const std::vector<QORPolyOverlayFace*> faces = operand->faces;
  return ForEachCell(faces, FaceFilter(), action);
}

HRESULT ForEachOperandEdgeCell(const QORPolyOverlayOperand* operand, EdgeAction action) {
  const std::vector<QORPolyOverlayEdge*> edges = operand->edges;
  return ForEachCell(edges, EdgeFilter(), action);
}

HRESULT ForEachEdgeFace(QORPolyOverlayEdge* edge, FaceFilter filter, FaceAction action) {
  return ForEachCell(EdgeOrbitFaceIterator(edge), filter, action);
}

HRESULT ForEachVertexEdgeCell(QORPolyOverlayVertex* vertex, EdgeFilter filter, EdgeAction action) {
  return ForEachCell(VertexEdgeCellIterator(vertex), filter, action);
}

OperandFaceIterator::OperandFaceIterator(const QORPolyBodyOverlay& overlay) {
  _items.reserve(overlay.GetNbCells(2));
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands())
    for (QORPolyOverlayFace* const face : operand->faces) _items.push_back(face);
}

VertexEdgeCellIterator::VertexEdgeCellIterator(const QORPolyOverlayVertex* vertex) {
  if (!vertex) return;
  // Edges of the body that have no cell in the vertex's operand are left out.
  for (QORPolyVertexEdgeIterator walk(vertex->GetPolyVertex()); !walk.End(); ++walk)
    if (QORPolyOverlayEdge* const edge = vertex->operand->FindEdge(walk.GetEdge())) _items.push_back(edge);
}

FaceVolumeIterator::FaceVolumeIterator(const QORPolyOverlayFace* face) {
  if (!face) return;
  for (const QORPolyFace::VolumeUse& use : face->GetPolyFace()->GetVolumeUses())
    if (QORPolyOverlayCell* const volume = face->operand->FindCell(use.volume))
      _items.push_back(volume->AsVolume());
}

}  // namespace PolyOverlay
