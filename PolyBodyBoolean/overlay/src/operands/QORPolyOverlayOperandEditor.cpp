// Cells and vertices. The merging of tips is in QORPolyOverlayOperandEditorMerge.cpp.

#include "QORPolyOverlayOperandEditor.h"

#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayMeshUtilities.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayPermanentMerge.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyCellPoint.h"

using namespace PolyOverlay;

namespace {

/// The vertices of the faces at a vertex of an edge or vertex cell, and the permanent mates of its tip.
std::vector<Tip> GatherKeys(const QORPolyOverlayCell& cell, int vertex) {
  // A key holds a cell and a vertex number rather than a tip pointer, so it outlives the tips that
  // a deletion removes; ReconnectKeys looks the cells up again by id.
  std::vector<Tip> keys;
  const QORPolyOverlayCell* const owner = cell.GetOwnerOfVertex(vertex);
  ForEachFaceVertex(*owner, vertex,
                    [&](const QORPolyOverlayFace* face, int number) { keys.emplace_back(face, number); });
  if (QORPolyOverlayTip* const tip = owner->GetTip(vertex))
    IterateOnContactMatesTip(tip, [&](QORPolyOverlayTip* mate) {
      if (!mate->IsImplicit()) keys.emplace_back(mate);
      return S_OK;
    });
  return keys;
}

/// Removes the overlay cell and makes the pointer null.
template <class Cell>
HRESULT RemoveCell(Cell*& cell) {
  // The operand takes a reference to a base pointer, so a copy is passed; the caller's pointer
  // becomes null just when the cell is really gone.
  QORPolyOverlayCell* base = cell;
  const HRESULT result = cell->operand->RemoveCell(base);
  if (!base) cell = nullptr;
  return result;
}

HRESULT DeleteFace(QORPolyOverlayCell*& face) {
  QORPolyOverlayOperand& operand = *face->operand;
  // Fetched now, since the overlay cell is removed before the face of the body.
  QORPolyFace* polyFace = face->AsFace()->GetPolyFace();
  const auto isThisFace = [polyFace](const QORPolyEdge::Use& use) { return use.face == polyFace; };
  std::vector<QORPolyOverlayEdge*> edges;
  HRESULT result = S_OK;
  for (const QORPolyEdge* const polyEdge : polyFace->GetEdges()) {
    QORPolyOverlayEdge* const edge = operand.FindEdge(polyEdge);
    if (!edge) continue;
    edges.push_back(edge);
    // An edge that no other face has loses its curve, and so its records.
    if (std::ranges::all_of(polyEdge->GetUses(), isThisFace))
      result = FirstFailure(result, edge->DetachAll());
  }
  if (SUCCEEDED(result)) result = RemoveCell(face);
  if (SUCCEEDED(result)) result = operand.editable->DeleteFace(polyFace);
  // Runs after a failure too, so that the surviving edges bind to the curves the body now has.
  for (QORPolyOverlayEdge* const edge : edges) edge->BindCurve();
  return result;
}

/// Writes the normal between those of the face's vertices that the point names.
HRESULT InterpolateNormal(QORPolyOverlayFace& face, const int vertices[3], const double weights[3],
                          bool normalize, int vertex) {
  // Vertex number 0 and vertices without a normal are skipped. Normals (1,0,0) and (0,1,0) with
  // weights 0.25 and 0.75 sum to (0.25,0.75,0), which normalizes to about (0.32,0.95,0).
  QORMathVector sum, normal;
  for (int i = 0; i < 3; ++i)
    if (vertices[i] && SUCCEEDED(face.normals->Get(vertices[i], normal))) sum = sum + normal * weights[i];
  return face.normals->Set(vertex, normalize ? sum.Normalized() : sum);
}

}  // namespace

// ---- cells ----

HRESULT QORPolyOverlayOperandEditor::DeleteCell(QORPolyOverlayCell*& cell, bool keepContacts) {
  // Volumes are left alone and reported as success. keepContacts has no effect on faces either; it
  // is passed on for edges and vertices.
  if (!cell || cell->AsVolume()) return S_OK;
  if (!cell->operand->BuildPolyBody()) return E_FAIL;
  cell->SetModified();
  if (cell->AsFace()) return DeleteFace(cell);
  QORPolyOverlayEdge* edge = cell->AsEdge();
  QORPolyOverlayVertex* vertex = cell->AsVertex();
  const HRESULT result = edge ? DeleteEdge(edge, keepContacts) : DeleteVertex(vertex, keepContacts);
  // One of the two was null from the start; if both are now, the cell has been removed and the
  // caller's pointer must not dangle.
  if (!edge && !vertex) cell = nullptr;
  return result;
}

HRESULT QORPolyOverlayOperandEditor::DeleteEdge(QORPolyOverlayEdge*& edge, bool keepContacts) {
  QORPolyBody* const body = edge ? edge->operand->BuildPolyBody() : nullptr;
  if (!body) return E_FAIL;
  QORPolyBodyOverlay& overlay = edge->GetOverlay();
  // One key set per curve vertex, so that after the deletion just the tips that met at the same
  // vertex are joined again. They must be gathered while the edge still has its contacts.
  std::vector<std::vector<Tip>> keySets;
  if (keepContacts && edge->curve)
    for (const int vertex : QORPolyCurveVertexIterator(*edge->curve))
      keySets.push_back(GatherKeys(*edge, vertex));
  edge->SetModified();
  // The faces around the edge can be reached just as long as its cell exists.
  for (QORPolyOverlayFace* const face : EdgeOrbitFaceIterator(edge)) face->SetModified();

  QORPolyEdge* polyEdge = edge->GetPolyEdge();
  HRESULT result = RemoveCell(edge);
  if (SUCCEEDED(result)) result = body->DeleteEdge(polyEdge);
  for (std::size_t i = 0; i < keySets.size() && SUCCEEDED(result); ++i)
    result = ReconnectKeys(overlay, keySets[i]);
  return result;
}

HRESULT QORPolyOverlayOperandEditor::DeleteVertex(QORPolyOverlayVertex*& vertex, bool keepContacts) {
  if (!vertex) return S_FALSE;
  QORPolyBody* const body = vertex->operand->BuildPolyBody();
  if (!body) return E_FAIL;
  QORPolyBodyOverlay& overlay = vertex->GetOverlay();
  const std::vector<Tip> keys = keepContacts ? GatherKeys(*vertex, 0) : std::vector<Tip>();
  // Collected first, because DeleteEdge changes the incidence that is being walked. A failure
  // part-way leaves the edges before it deleted.
  std::vector<QORPolyOverlayEdge*> edges;
  IterateOnIncidentEdgeCells(vertex, [&edges](QORPolyOverlayEdge* edge) {
    edges.push_back(edge);
    return S_OK;
  });
  for (QORPolyOverlayEdge* edge : edges)
    if (const HRESULT result = DeleteEdge(edge, keepContacts); FAILED(result)) return result;

  vertex->SetModified();
  QORPolyVertex* polyVertex = vertex->GetPolyVertex();
  HRESULT result = RemoveCell(vertex);
  if (SUCCEEDED(result)) result = body->DeleteVertex(polyVertex);
  return FAILED(result) ? result : ReconnectKeys(overlay, keys);
}

HRESULT QORPolyOverlayOperandEditor::ReconnectKeys(QORPolyBodyOverlay& overlay,
                                                   const std::vector<Tip>& keys) {
  KeySet<QORPolyOverlayTip*> tips;
  // A key whose cell has been deleted meanwhile is dropped, and keys that lead to the same tip
  // count once.
  for (const Tip& key : keys)
    if (QORPolyOverlayCell* const cell = overlay.GetCell(key.cellId))
      if (QORPolyOverlayTip* const tip = cell->GetOrAddTip(key.vertex)) tips.Insert(tip);
  // Joins each pair once: three tips give (0,1), (0,2) and (1,2). Fewer than two tips add nothing.
  for (unsigned i = 0; i < tips.Size(); ++i)
    for (unsigned j = i + 1; j < tips.Size(); ++j) {
      QORPolyOverlayPoint* point = nullptr;
      if (const HRESULT result = overlay.AddPointOnElements(tips[i], tips[j], point); FAILED(result))
        return result;
      if (point && IsPermanentCandidate(point, false)) point->SetPermanent();
    }
  return S_OK;
}

HRESULT QORPolyOverlayOperandEditor::AddFace(QORPolyOverlayOperand* operand, const QORIPolyMesh* mesh,
                                             QORPolyOverlayFace*& face) {
  face = nullptr;
  QORPolyBody* const body = operand && mesh ? operand->BuildPolyBody() : nullptr;
  if (!body) return E_FAIL;
  // The face gets its own copy, so later edits don't touch the caller's mesh. Attach takes over
  // the reference that New returns.
  const auto copy = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(mesh));
  face = operand->AddFaceCell(body->MakeFace(copy.get()));
  return face ? S_OK : E_FAIL;
}

// ---- vertices ----

HRESULT QORPolyOverlayOperandEditor::SplitEdgeBar(QORPolyOverlayEdge* edge, int a, int b,
                                                  const QORPolyCellPoint& point, const QORMathPoint& position,
                                                  int& vertex) {
  vertex = 0;
  if (!edge || !edge->MakeEditable()) return E_FAIL;
  int previous = 0, next = 0;
  edge->GetCurveNeighbours(a, previous, next);
  // The bar must join two neighbours on the curve; a zero b would otherwise match the missing
  // neighbour at an open end.
  if (b == 0 || (b != previous && b != next)) return E_FAIL;
  QORPolyOverlayOperand& operand = *edge->operand;
  // The later end of the bar is passed: on a curve 4, 7, 9 the bar from 7 to 9 gives 9, and the
  // bar from 7 to 4 gives 7.
  HRESULT result = operand.editable->InsertEdgeVertex(edge->GetPolyEdge(), b == next ? b : a,
                                                      operand.Snap(position), vertex);
  if (FAILED(result)) return result;

  ForEachEdgeLine(*edge, [&](QORPolyOverlayFace* face, const QORPolySurfaceVertexLine& line) {
    if (!face->normals) return;
    const int* const ends = point.point.vertices;
    // The point names vertices of the edge, which each adjacent face knows by other numbers. A bar
    // has two ends, so the third number is 0 and gets skipped.
    const int vertices[3] = {line.GetSurfaceVertex(ends[0]), line.GetSurfaceVertex(ends[1]), 0};
    result = FirstFailure(
        result, InterpolateNormal(*face, vertices, point.point.weights, true, line.GetSurfaceVertex(vertex)));
  });
  edge->GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToCellChange, edge, vertex);
  return result;
}

HRESULT QORPolyOverlayOperandEditor::AddVertexInFace(QORPolyOverlayFace* face, const QORPolyCellPoint& point,
                                                     QORPolyOverlayTip* tip) {
  QORPolyMeshImpl* const mesh = face && tip ? face->RebuildEditableMesh() : nullptr;
  if (!mesh) return E_FAIL;
  int vertex = 0;
  HRESULT result = mesh->AddVertex(tip->position, vertex);
  // The normal is set and the tip bound to the new vertex before observers hear of it, so they see
  // a complete vertex.
  if (SUCCEEDED(result)) result = RegisterCellPointVertex(point, face, vertex);
  if (SUCCEEDED(result)) result = face->GetOverlay().MakeTipExplicit(tip, vertex);
  if (SUCCEEDED(result))
    face->GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToCellChange, face, vertex);
  return result;
}

HRESULT QORPolyOverlayOperandEditor::RegisterCellPointVertex(const QORPolyCellPoint& point,
                                                             QORPolyOverlayFace* face, int vertex) {
  if (!face->normals) return S_OK;
  // The point may lie on another cell of the operand, such as an edge of the face, so its vertex
  // numbers are translated to those of the face.
  const QORPolyOverlayCell* const host = point.cell ? face->operand->FindCell(point.cell) : face;
  int vertices[3];
  for (int i = 0; i < 3; ++i) vertices[i] = face->GetVertexIndex(host, point.point.vertices[i]);
  // Without this change the weighted sum is stored as it is and may be shorter than one;
  // SplitEdgeBar normalizes regardless.
  const bool normalize = face->GetOverlay().GetOptions().IsOverlayChangeActive(OverlayLevel::NormalFix);
  return InterpolateNormal(*face, vertices, point.point.weights, normalize, vertex);
}

HRESULT QORPolyOverlayOperandEditor::DuplicateFaceVertex(QORPolyOverlayFace* face, int vertex, int& duplicate,
                                                         bool connect) {
  duplicate = 0;
  QORMathPoint position;
  if (!face || FAILED(face->GetVertexPosition(vertex, position)) || !face->RebuildEditableMesh())
    return E_FAIL;
  if (const HRESULT result = face->mesh->AddVertex(position, duplicate); FAILED(result)) return result;
  if (QORMathVector normal; SUCCEEDED(GetMeshVertexNormal(*face->mesh, vertex, normal)))
    SetMeshVertexNormal(*face->mesh, duplicate, normal);
  QORPolyBodyOverlay& overlay = face->GetOverlay();
  overlay.NotifyCellObservers(&CellEditObserver::ReactToCellChange, face, duplicate);
  // Without connect the duplicate is a mere vertex at the same position, and this method gives it
  // no tip or contact.
  if (!connect) return S_OK;

  QORPolyOverlayTip* const original = face->GetOrAddTip(vertex);
  QORPolyOverlayTip* const twin = face->GetOrAddTip(duplicate);
  if (!original || !twin) return E_FAIL;
  // Mates are gathered before any point is added, as adding points may change the list being read.
  // If the original meets tips A and B, the twin is joined to the original, A and B.
  KeySet<QORPolyOverlayTip*> others;
  others.Insert(original);
  for (const QORPolyCopoint* const side : original->Points())
    if (QORPolyOverlayTip* const mate = side->GetMate()->support->AsTip()) others.Insert(mate);
  QORPolyOverlayPoint* point = nullptr;
  for (QORPolyOverlayTip* const other : others)
    if (const HRESULT result = overlay.AddPointOnElements(twin, other, point); FAILED(result)) return result;
  return S_OK;
}

HRESULT QORPolyOverlayOperandEditor::SetVertexPosition(QORPolyOverlayCell* cell, int vertex,
                                                       const QORMathPoint& position) {
  if (!cell) return S_FALSE;
  QORPolyBodyOverlay& overlay = cell->GetOverlay();
  // Observers are prepared in reverse order before the move and told in forward order after it,
  // even if it failed, so the two calls stay paired.
  overlay.NotifyCellObserversBackwards(&CellEditObserver::PrepareToSetVertexPosition, cell, vertex);
  const HRESULT result = cell->operand->PropagateReactToSetVertexPosition(*cell, vertex, position);
  overlay.NotifyCellObservers(&CellEditObserver::ReactToSetVertexPosition, cell, vertex);
  return result;
}
