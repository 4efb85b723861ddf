/*
 * Passes the edits of an edge's curve on to the overlay's cell observers and keeps the edge's own
 * state in step with them. The calls come in pairs around an edit: the preparing ones run while
 * the old curve can still be read, the reacting ones first note the edit and then tell the
 * observers. A merge does its record keeping in the preparing call.
 */
#include "PolyOverlayEdgeCurveObserver.h"

#include "PolyOverlayEditJournal.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

void EdgeCurveObserver::NoteEdit() {
  _edge.ReleaseCurveParameterLayer();
  _edge.SetModified();
}

HRESULT EdgeCurveObserver::PrepareToAppendVertex(QORIPolyCurve&, int) {
  _edge.GetOverlay().NotifyCellObserversBackwards(&CellEditObserver::PrepareToAppendVertex, &_edge);
  return S_OK;
}

HRESULT EdgeCurveObserver::ReactToAppendVertex(QORIPolyCurve&, int vertex) {
  NoteEdit();
  _edge.GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToAppendVertex, &_edge, vertex);
  return S_OK;
}

HRESULT EdgeCurveObserver::ReactToSetVertexPosition(QORIPolyCurve&, int vertex,
                                                    const QORMathPoint& position) {
  // The parameter layer goes even when the move itself is not passed on.
  NoteEdit();
  // Where the edge has faces, their listeners see to the move.
  if (_edge.operand->IsMovingVertex() || !_edge.IsWire()) return S_OK;
  return _edge.operand->PropagateReactToSetVertexPosition(_edge, vertex, position);
}

HRESULT EdgeCurveObserver::PrepareToSplitBar(QORIPolyCurve&, int a, int b) {
  _edge.GetOverlay().NotifyCellObservers(&CellEditObserver::PrepareToSplitBar, &_edge, a, b);
  return S_OK;
}

HRESULT EdgeCurveObserver::ReactToSplitBar(QORIPolyCurve&, int a, int b, int newVertex) {
  NoteEdit();
  _edge.GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToSplitBar, &_edge, a, b, newVertex);
  return S_OK;
}

// Merging makes the bar between the two vertices a point, so the journal leads both it and the
// removed tip to the kept tip.
HRESULT EdgeCurveObserver::PrepareToMergeVertices(QORIPolyCurve&, int kept, int removed) {
  QORPolyBodyOverlay& overlay = _edge.GetOverlay();
  EditJournal* const journal = overlay.GetEditJournal();
  overlay.NotifyCellObserversBackwards(&CellEditObserver::PrepareToMergeVertices, &_edge, kept, removed);

  // The records go now, while the lines of the faces still tell where they are entered.
  if (overlay.RemoveBar(_edge.GetBar(kept, removed)) == S_OK && journal) journal->RecordTipKey(&_edge, kept);
  if (overlay.RemoveTip(_edge.GetTip(removed)) == S_OK && journal) journal->RecordTipKey(&_edge, kept);
  int previous = 0, next = 0;
  _edge.GetCurveNeighbours(removed, previous, next);
  // The bar on the far side of the removed vertex survives under a new key. On a curve 1-2-3 that
  // merges 2 into 1, previous is 1, so beyond is 3 and the bar (2, 3) is recorded as (1, 3).
  const int beyond = previous == kept ? next : previous;
  if (QORPolyOverlayBar* const bar = _edge.GetBar(removed, beyond)) {
    // Read before the bar is removed. The new key starts at the kept vertex, so a bar that started
    // at the far vertex runs against it.
    const bool reversed = bar->vertex[0] != removed;
    overlay.RemoveBar(bar);
    if (journal) journal->RecordBarKey(&_edge, kept, beyond, 0, reversed);
  }
  overlay.NotifyCellObserversBackwards(&CellEditObserver::PrepareToRemoveVertex, &_edge, removed);
  return S_OK;
}

HRESULT EdgeCurveObserver::ReactToMergeVertices(QORIPolyCurve&, int kept, int removed) {
  NoteEdit();
  _edge.GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToMergeVertices, &_edge, kept, removed);
  return S_OK;
}

}  // namespace PolyOverlay
