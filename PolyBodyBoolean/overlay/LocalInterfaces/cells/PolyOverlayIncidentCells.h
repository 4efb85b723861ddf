#pragma once

#include "PolyOverlayEdgeOrbitFaceIterator.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolyVertexEdgeIterator.h"
#include "QORPolyVertexFaceIterator.h"

// Walks over the cells that have a given cell on their border, or are that cell; each comes once. The visitor
// returns a code. A failure ends the walk; the result is the last code, or S_OK when nothing was visited. The
// walks create nothing, so several threads may run them at once.
namespace PolyOverlay {

/// The visitor takes a `QORPolyOverlayEdge*`.
template <class Visitor>
HRESULT IterateOnIncidentEdgeCells(QORPolyOverlayCell* cell, Visitor&& visit) {
  if (!cell) return S_OK;
  if (QORPolyOverlayEdge* const edge = cell->AsEdge()) return visit(edge);
  HRESULT result = S_OK;
  for (QORPolyVertexEdgeIterator walk(cell->cell->CastToVertex()); !walk.End() && SUCCEEDED(result); ++walk)
    if (QORPolyOverlayEdge* const edge = cell->operand->FindEdge(walk.GetEdge())) result = visit(edge);
  return result;
}

/// The visitor takes a `QORPolyOverlayFace*`.
template <class Visitor>
HRESULT IterateOnIncidentFaceCells(QORPolyOverlayCell* cell, Visitor&& visit) {
  if (!cell) return S_OK;
  if (QORPolyOverlayFace* const face = cell->AsFace()) return visit(face);
  HRESULT result = S_OK;
  for (EdgeOrbitFaceIterator walk(cell->AsEdge()); !walk.End() && SUCCEEDED(result); ++walk)
    result = visit(*walk);
  for (QORPolyVertexFaceIterator walk(cell->cell->CastToVertex()); !walk.End() && SUCCEEDED(result); ++walk)
    if (QORPolyOverlayFace* const face = cell->operand->FindFace(walk.GetFace())) result = visit(face);
  return result;
}

}  // namespace PolyOverlay
