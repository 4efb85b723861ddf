/*
 * Keeps the records of bars, tips and triangles, the per-triangle tables and the journal of an
 * overlay face in step with edits of its mesh, and passes the edits on to the overlay's cell
 * observers. A vertex merge spans several calls: the preparing call stores the two vertices, the
 * triangle calls in between see from a nonzero `_kept` that a merge is running, and the final call
 * clears that state. Outside a merge, bars left without triangles are dropped as triangles go or
 * change.
 */
#include "PolyOverlayFaceMeshObserver.h"

#include "PolyOverlayEditJournal.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayTriangleBoxTable.h"
#include "PolyOverlayTriangleJumps.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolySurfaceVertexVertexFacetIterator.h"

namespace PolyOverlay {

namespace {

int CountTriangles(const QORPolyOverlayFace& face, int a, int b) {
  return QORPolySurfaceVertexVertexFacetIterator(*face.mesh, *face.neighborhood, a, b).GetCount();
}

/// The triangles on an explicit bar in all faces of its operand.
int CountTriangles(const QORPolyOverlayBar& bar) {
  if (const QORPolyOverlayFace* const face = bar.cell->AsFace())
    return CountTriangles(*face, bar.vertex[0], bar.vertex[1]);
  int count = 0;
  ForEachEdgeLine(
      *bar.cell->AsEdge(), [&](const QORPolyOverlayFace* face, const QORPolySurfaceVertexLine& line) {
        // The bar is numbered along the edge, so each line translates its ends into the numbers of
        // its own face.
        count +=
            CountTriangles(*face, line.GetSurfaceVertex(bar.vertex[0]), line.GetSurfaceVertex(bar.vertex[1]));
      });
  return count;
}

}  // namespace

// ---- tables ----

void FaceMeshObserver::AddTriangleData(int triangle) {
  // Without a row table the face keeps no triangle data, and there is nothing to do.
  if (!_face.rows) return;
  int row;
  _face.rows->Insert(triangle, row);
  if (_face.states) _face.states->GrowRows(_face.jump[_face.operand->index]);
  _face.RefreshTriangleData(triangle);
}

void FaceMeshObserver::RemoveTriangleData(int triangle) {
  if (!_face.rows) return;
  if (_face.boxes) _face.boxes->ClearTriangleBox(triangle);
  if (_face.states) _face.states->ResetRow(triangle, _face.jump[_face.operand->index]);
  if (_face.volumePairs) _face.volumePairs->Reset(triangle);
  if (_face.lists) _face.lists->ClearList(triangle);
  // The row is given up last, after the other tables have cleared what they hold for the triangle.
  _face.rows->Remove(triangle);
}

// Reads the data of the old triangle, so callers must run it before `RemoveTriangleData` on that
// triangle.
void FaceMeshObserver::InheritTriangleData(int heir, int triangle) {
  AddTriangleData(heir);
  if (_face.lists) _face.lists->CopyList(heir, triangle);
  TriangleStateTable* const states = _face.states.get();
  // Unmodified states hold nothing worth copying beyond what `AddTriangleData` has set up.
  if (!states || !states->IsModified()) return;
  states->SetForced(heir, states->GetForcedFlag(triangle));
  states->SetActive(heir, states->GetActiveFlag(triangle));
  SetJumps(*states, heir, GetJumps(*states, triangle));
}

// ---- vertices ----

HRESULT FaceMeshObserver::ReactToAddVertex(int vertex) {
  QORMathPoint position;
  _face.GetVertexPosition(vertex, position);
  if (const QORMathPoint snapped = _face.operand->Snap(position); snapped != position) {
    // Setting the position calls back into `ReactToSetVertexPosition`; the flag makes that call
    // return at once, so the snap is not propagated as a move.
    _isSnapping = true;
    _face.mesh->SetVertexPosition(vertex, snapped);
    _isSnapping = false;
  }
  _face.SetModified();
  _face.GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToAddVertex, &_face, vertex);
  return S_OK;
}

HRESULT FaceMeshObserver::PrepareToRemoveVertex(int vertex) {
  QORPolyBodyOverlay& overlay = _face.GetOverlay();
  overlay.NotifyCellObserversBackwards(&CellEditObserver::PrepareToRemoveVertex, &_face, vertex);
  if (_face.exact) _face.exact->SetVertexPoint(vertex, nullptr);
  _face.SetModified();
  QORPolyOverlayTip* const tip = _face.GetTip(vertex);
  // A tip that belongs to an edge or vertex cell outlives the vertex of this one face.
  return tip && tip->cell == &_face ? overlay.RemoveTip(tip) : S_OK;
}

HRESULT FaceMeshObserver::ReactToSetVertexPosition(int vertex, const QORMathPoint& position) {
  if (_isSnapping || _face.operand->IsMovingVertex()) return S_OK;
  return _face.operand->PropagateReactToSetVertexPosition(_face, vertex, position);
}

// ---- merges ----

HRESULT FaceMeshObserver::PrepareToMergeVertices(int kept, int removed) {
  QORPolyBodyOverlay& overlay = _face.GetOverlay();
  EditJournal* const journal = overlay.GetEditJournal();
  overlay.NotifyCellObserversBackwards(&CellEditObserver::PrepareToMergeVertices, &_face, kept, removed);
  // Set before any bar is retired, because `RetireBar` journals the new key with `_kept`.
  _kept = kept;
  _removed = removed;

  if (overlay.RemoveBar(_face.GetBar(kept, removed)) == S_OK && journal) journal->RecordTipKey(&_face, kept);
  if (overlay.RemoveTip(_face.GetTip(removed)) == S_OK && journal) journal->RecordTipKey(&_face, kept);
  QORRawCollint neighbors;
  _face.mesh->GetVertexNeighborsOfVertex(removed, neighbors);
  for (const int neighbor : neighbors) {
    if (neighbor == kept) continue;
    // The bar to the removed vertex will run to the kept one, and is journalled under that key.
    RetireBar(neighbor, removed);
    // A bar inside the face that comes to lie on an edge needs a record of that edge.
    int a = neighbor, b = removed;
    if (_face.GetOwnerOfBar(a, b) != &_face) RetireBar(neighbor, kept);
  }
  _face.SetModified();
  return S_OK;
}

void FaceMeshObserver::RetireBar(int fixed, int moved) {
  QORPolyOverlayBar* const bar = _face.GetBar(fixed, moved);
  if (!bar) return;
  // The bar may be numbered in an edge cell, so its first vertex is translated to the face before
  // the comparison. This has to precede the removal of the bar.
  const bool reversed = _face.GetVertexIndex(bar->cell, bar->vertex[0]) != fixed;
  QORPolyBodyOverlay& overlay = _face.GetOverlay();
  overlay.RemoveBar(bar);
  if (EditJournal* const journal = overlay.GetEditJournal())
    journal->RecordBarKey(&_face, fixed, _kept, 0, reversed);
}

// Expects a triangle with both merging vertices, which shrinks to the bar between its third corner
// and the kept vertex.
void FaceMeshObserver::RetireCollapsingTriangle(int triangle, const int corners[3]) {
  int apex = 0;
  while (corners[apex] == _kept || corners[apex] == _removed) ++apex;
  // Remembered even without a record or journal, since `ReactToMergeVertices` has to look at the
  // remaining bar.
  _apexes.push_back(corners[apex]);
  QORPolyBodyOverlay& overlay = _face.GetOverlay();
  EditJournal* const journal = overlay.GetEditJournal();
  if (overlay.RemoveTriangle(_face.GetTriangle(triangle)) != S_OK || !journal) return;
  // Finds the direction of the side between apex and kept vertex, and the corner where it starts.
  // With 8 merging into 5, corners (8, 5, 3) give apex 2 and a side from 5 to 3 that starts at
  // corner 1. Corners (5, 8, 3) give the side from 3 to 5, which starts at corner 2.
  const bool runsToApex = corners[(apex + 1) % 3] != _kept;
  journal->RecordBarKey(&_face, corners[apex], _kept, runsToApex ? (apex + 2) % 3 : apex, runsToApex);
}

HRESULT FaceMeshObserver::ReactToMergeVertices(int kept, int removed) {
  // Where the collapsed triangles were the last ones at an apex, its bar to the kept vertex is in
  // no triangle any more. These bars are retired before `_kept` is reset, as the journal entry
  // uses it.
  for (const int apex : _apexes)
    if (const QORPolyOverlayBar* const bar = _face.GetBar(apex, kept);
        bar && bar->cell == &_face && CountTriangles(_face, kept, apex) == 0)
      RetireBar(apex, kept);
  _apexes.clear();
  _kept = _removed = 0;
  _face.GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToMergeVertices, &_face, kept, removed);
  return S_OK;
}

// ---- bars and triangles ----

void FaceMeshObserver::RemoveBarIfBare(int a, int b, int leaving) {
  QORPolyOverlayBar* const bar = _face.GetBar(a, b);
  // A triangle about to leave is still in the mesh and counts once, so 1 then means bare. An edge
  // bar is counted over all faces and stays while another one uses it.
  if (bar && CountTriangles(*bar) <= (leaving ? 1 : 0)) _face.GetOverlay().RemoveBar(bar);
}

HRESULT FaceMeshObserver::ReactToSplitBar(int a, int b, int newVertex) {
  QORPolyBodyOverlay& overlay = _face.GetOverlay();
  overlay.RemoveBar(_face.GetBar(a, b));
  _face.SetModified();
  overlay.NotifyCellObservers(&CellEditObserver::ReactToSplitBar, &_face, a, b, newVertex);
  return S_OK;
}

HRESULT FaceMeshObserver::ReactToFlipBar(int a, int b) {
  // The flip has already taken place, so no leaving triangle has to be allowed for.
  RemoveBarIfBare(a, b, 0);
  return S_OK;
}

HRESULT FaceMeshObserver::ReactToAddTriangle(int, int, int, int triangle) {
  AddTriangleData(triangle);
  _face.SetModified();
  _face.GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToAddTriangle, &_face, triangle);
  return S_OK;
}

HRESULT FaceMeshObserver::PrepareToRemoveTriangle(int triangle) {
  QORPolyBodyOverlay& overlay = _face.GetOverlay();
  // Observers hear of the removal first, while the record and the table data of the triangle still
  // exist.
  overlay.NotifyCellObservers(&CellEditObserver::PrepareToRemoveTriangle, &_face, triangle);
  int corners[3];
  if (FAILED(_face.mesh->GetTriangle(triangle, corners))) return E_FAIL;
  // In a merge the triangle turns into a bar and its record is journalled as such; otherwise its
  // record and any bare sides simply go.
  if (_kept) {
    RetireCollapsingTriangle(triangle, corners);
  } else {
    overlay.RemoveTriangle(_face.GetTriangle(triangle));
    for (int i = 0; i < 3; ++i) RemoveBarIfBare(corners[i], corners[(i + 1) % 3], triangle);
  }
  _face.SetModified();
  RemoveTriangleData(triangle);
  return S_OK;
}

HRESULT FaceMeshObserver::ReactToSplitTriangle(int triangle, int first, int second) {
  QORPolyBodyOverlay& overlay = _face.GetOverlay();
  overlay.RemoveTriangle(_face.GetTriangle(triangle));
  // Both halves take over the old triangle's data before its row is released.
  InheritTriangleData(first, triangle);
  InheritTriangleData(second, triangle);
  RemoveTriangleData(triangle);
  _face.SetModified();
  // To the overlay's observers the first half is the old triangle under another number.
  overlay.NotifyCellObservers(&CellEditObserver::ReactToUpdateTriangle, &_face, triangle, first, 0, 0);
  overlay.NotifyCellObservers(&CellEditObserver::ReactToAddTriangle, &_face, second);
  return S_OK;
}

HRESULT FaceMeshObserver::ReactToUpdateTriangle(int triangle, int newTriangle, int vertex, int replaced) {
  QORPolyBodyOverlay& overlay = _face.GetOverlay();
  // The corners before the update, needed to find the sides that the triangle has given up.
  int former[3] = {0, 0, 0};
  if (QORPolyOverlayTriangle* const record = _face.GetTriangle(triangle)) {
    // Copied first, since the record is removed on the next line.
    std::copy_n(record->vertex, 3, former);
    overlay.RemoveTriangle(record);
    if (EditJournal* const journal = overlay.GetEditJournal())
      journal->RecordTriangleKey(&_face, newTriangle, 0, false);
  } else if (replaced && SUCCEEDED(_face.mesh->GetTriangle(newTriangle, former))) {
    std::replace(former, former + 3, vertex, replaced);
  }
  // A merge has seen to its bars already.
  if (!_kept)
    for (int i = 0; i < 3; ++i) RemoveBarIfBare(former[i], former[(i + 1) % 3], 0);

  // Under the same number only the data derived from the corners is renewed; under a new one the
  // data moves over before the old row goes.
  if (newTriangle == triangle) {
    _face.RefreshTriangleData(triangle);
  } else {
    InheritTriangleData(newTriangle, triangle);
    RemoveTriangleData(triangle);
  }
  _face.SetModified();
  overlay.NotifyCellObservers(&CellEditObserver::ReactToUpdateTriangle, &_face, triangle, newTriangle,
                              replaced, vertex);
  return S_OK;
}

}  // namespace PolyOverlay
