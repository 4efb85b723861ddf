/*
 * Gives a body vertex its cell in the overlay, with a position of its own and at most one tip. The
 * cell copies each change of that tip into the tip tables of the edges and faces around, so these
 * can look it up by their own vertex numbers. Touching the vertex or making it editable spreads to
 * the same neighbours, edges before faces.
 */
#include "QORPolyOverlayVertex.h"

#include "PolyOverlayIncidentCells.h"
#include "QORPolyCellQueries.h"
#include "RecordMaps.h"

using namespace PolyOverlay;

QORPolyOverlayVertex::QORPolyOverlayVertex(QORPolyOverlayOperand* operand_, QORPolyCell* vertex,
                                           QORPolyCell* origin_, unsigned id_)
    : QORPolyOverlayCell(operand_, vertex, origin_, id_) {
  // Edges and faces are tested separately, as a vertex can lie on a face without having an edge.
  if (!GetPolyVertex()->GetEdges().empty()) flags |= HasEdges;
  if (!QORPolyVertexFaceIterator(GetPolyVertex()).End()) flags |= HasFaces;
  if (flags & HasEditableBody) flags |= Editable;
  Poly::GetPosition(GetPolyVertex(), position);
}

HRESULT QORPolyOverlayVertex::GetVertexPosition(int, QORMathPoint& point) const {
  point = position;
  return S_OK;
}

QORPolyOverlayTip* QORPolyOverlayVertex::GetOrAddTip(int) { return tip ? tip : AddTipOnOwner(*this, 0); }

// Attaching the same tip again passes and only renews the copies; a different one is refused until
// the old tip is detached.
HRESULT QORPolyOverlayVertex::AttachTip(QORPolyOverlayTip* newTip) {
  if (tip && tip != newTip) return E_FAIL;
  tip = newTip;
  Mirror(tip);
  return S_OK;
}

HRESULT QORPolyOverlayVertex::DetachTip(QORPolyOverlayTip*) {
  tip = nullptr;
  Mirror(nullptr);
  return S_OK;
}

void QORPolyOverlayVertex::Mirror(QORPolyOverlayTip* value) const {
  for (const QORPolyEdge* const polyEdge : GetPolyVertex()->GetEdges()) {
    QORPolyOverlayEdge* const edge = operand->FindEdge(polyEdge);
    if (!edge || !edge->curve) continue;
    // Both tests run, since on a closed edge one vertex is start and end and has to fill two
    // slots.
    if (edge->IsStartVertex(this)) edge->tips.Set(edge->curve->GetFirstVertex(), value);
    if (edge->IsEndVertex(this)) edge->tips.Set(edge->curve->GetLastVertex(), value);
  }
  ForEachFaceVertex(*this, 0,
                    [value](QORPolyOverlayFace* face, int vertex) { face->tips.Set(vertex, value); });
}

HRESULT QORPolyOverlayVertex::DetachAll() {
  const HRESULT result = GetOverlay().RemoveTip(tip);
  return FAILED(result) ? result : S_OK;
}

void QORPolyOverlayVertex::MarkTouched() {
  if (flags & Touched) return;
  // Set before the walk, so a call that comes back here from a neighbour returns at once instead
  // of going round forever.
  flags |= Touched;
  const auto mark = [](QORPolyOverlayCell* around) {
    around->MarkTouched();
    return S_OK;
  };
  IterateOnIncidentEdgeCells(this, mark);
  IterateOnIncidentFaceCells(this, mark);
}

HRESULT QORPolyOverlayVertex::MakeEditable() {
  if (IsEditable()) return S_OK;
  const auto editEdge = [](QORPolyOverlayEdge* edge) {
    return !edge->curve || edge->MakeEditable() ? S_OK : E_FAIL;
  };
  const auto editFace = [](QORPolyOverlayFace* face) { return face->RebuildEditableMesh() ? S_OK : E_FAIL; };
  if (FAILED(IterateOnIncidentEdgeCells(this, editEdge)) ||
      FAILED(IterateOnIncidentFaceCells(this, editFace)))
    return E_FAIL;
  // Set only once the curves and meshes around are done; a failure leaves the flag clear, though
  // neighbours converted before it stay converted.
  flags |= Editable;
  return S_OK;
}

void QORPolyOverlayVertex::SetPosition(const QORMathPoint& point) {
  MakeEditable();
  SetModified();
  position = point;
}

HRESULT QORPolyOverlayVertex::SetPositionAndPropagate(const QORMathPoint& point) {
  return operand->PropagateReactToSetVertexPosition(*this, 0, point);
}

namespace PolyOverlay {

bool IsIsolatedVertexCell(const QORPolyOverlayVertex* vertex) {
  const QORPolyVertex* const polyVertex = vertex->GetPolyVertex();
  return Poly::GetPoint(polyVertex) && polyVertex->GetEdges().empty() &&
         QORPolyVertexFaceIterator(polyVertex).End();
}

int GetCurveVertexOfWalkPoint(const QORPolyOverlayVertex* vertex, const QORPolyVertexEdgeIterator& walk) {
  const QORPolyOverlayEdge* const edge = vertex->operand->FindEdge(walk.GetEdge());
  return edge ? edge->GetEndVertexIndex(vertex) : 0;
}

int GetFaceVertexOfWalkPoint(const QORPolyVertexFaceIterator& walk) {
  const QORPolySurfaceVertex* const point = walk.GetPoint();
  return point ? point->GetSurfaceVertex() : 0;
}

}  // namespace PolyOverlay
