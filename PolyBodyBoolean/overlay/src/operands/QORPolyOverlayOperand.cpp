/*
 * Keeps the working copy of one input body and the overlay cells that stand for its volumes,
 * faces, edges and vertices. Construction copies or adopts the body, gives faces their own meshes,
 * welds seams and snaps points to the grid if there is one; a null working body afterwards means
 * there is nothing usable. InitCells then creates the cells, which are found again by the tag of
 * their body cell. Edits go through BuildPolyBody or MakeEditable first, and a moved vertex is
 * passed on to the affected bars and tips and to the observers.
 */
#include "QORPolyOverlayOperand.h"

#include <algorithm>

#include "PolyOverlayIncidentCells.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellQueries.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayVolume.h"
#include "WeldSeams.h"

using namespace PolyOverlay;

namespace {

using Operand = QORPolyOverlayOperand;

// Returns null unless the overlay calculates on an integer grid, which callers take as a sign not
// to snap.
const QORPolyExactArithmetic* GetGrid(const QORPolyBodyOverlay& overlay) {
  const QORPolyExactArithmetic* const arithmetic = overlay.GetArithmetic().get();
  return arithmetic && arithmetic->GetMode() == QORPolyExactArithmetic::IntegerGrid ? arithmetic : nullptr;
}

/// Moves every point of the working body onto the grid. Equal points stay equal, so the faces need not know
/// of each other.
HRESULT SnapWorkingBody(const Operand& operand) {
  QORPolyBody& body = *operand.editable;
  // A failure does not stop the loops; it is kept in the result, on which Init drops the whole
  // body.
  HRESULT result = Poly::SubstituteWithEditableGeometry(body);
  QORMathPoint position;
  for (const QORPolyFace* const face : body.GetFaces())
    if (QORIPolyMesh* const mesh = face->GetMesh())
      for (const int vertex : QORIPolySurfaceVertexIterator(*mesh))
        if (SUCCEEDED(mesh->GetVertexPosition(vertex, position)))
          result = FirstFailure(result, mesh->SetVertexPosition(vertex, operand.Snap(position)));
  // An edge with an adjacent face is skipped, as its points are moved with the face's mesh; the
  // same holds for vertex points used by a face below.
  for (const QORPolyEdge* const edge : body.GetEdges())
    if (QORIPolyCurve* const wire = Poly::GetAdjacentFace(edge) ? nullptr : Poly::GetCurve(edge))
      for (const int vertex : QORPolyCurveVertexIterator(*wire))
        if (SUCCEEDED(wire->GetVertexPosition(vertex, position)))
          wire->SetVertexPosition(vertex, operand.Snap(position));
  for (const QORPolyVertex* const vertex : body.GetVertices())
    for (const QORPolyVertex::PointUse& use : vertex->GetPointUses())
      if (!use.face && SUCCEEDED(use.point->GetPosition(position)))
        use.point->SetPosition(operand.Snap(position));
  return result;
}

/// Refreshes the bars of an edge at one of its vertices.
void RefreshAroundVertex(QORPolyOverlayEdge& edge, int vertex) {
  // Zero stands for no neighbour, as at the ends of an open curve, where just one bar is
  // refreshed.
  int neighbors[2] = {0, 0};
  edge.GetCurveNeighbours(vertex, neighbors[0], neighbors[1]);
  for (const int neighbor : neighbors) {
    if (!neighbor) continue;
    if (QORPolyOverlayBar* const bar = edge.GetBar(vertex, neighbor)) bar->RefreshPositions();
    edge.GetOverlay().NotifyCellObservers(&CellEditObserver::ReactToBarChange, &edge, vertex, neighbor);
  }
  edge.ReleaseCurveParameterLayer();
  edge.SetModified();
}

// Edges without a curve and volumes have nothing to convert and count as success.
HRESULT MakeEditable(QORPolyOverlayCell& cell) {
  if (QORPolyOverlayFace* const face = cell.AsFace()) return face->RebuildEditableMesh() ? S_OK : E_FAIL;
  if (QORPolyOverlayEdge* const edge = cell.AsEdge())
    return !edge->curve || edge->MakeEditable() ? S_OK : E_FAIL;
  return cell.AsVertex() ? cell.AsVertex()->MakeEditable() : S_OK;
}

}  // namespace

// Returns a mask with bit 3 set for volumes and a lower bit d set for free cells of dimension d,
// those that bound nothing higher. A volume with a loose wire gives 8 | 2 = 10; the faces and
// edges of the volume don't count.
unsigned QORPolyOverlayOperand::ComputeDimensions(const QORPolyBody& body) {
  const auto isFreeFace = [](const QORPolyFace* face) { return face->GetVolumeUses().empty(); };
  const auto isFreeEdge = [](const QORPolyEdge* edge) { return !Poly::GetAdjacentFace(edge); };
  const auto isFreeVertex = [](const QORPolyVertex* vertex) {
    return vertex->GetEdges().empty() && QORPolyVertexFaceIterator(vertex).End();
  };
  bool has[4] = {std::ranges::any_of(body.GetVertices(), isFreeVertex),
                 std::ranges::any_of(body.GetEdges(), isFreeEdge),
                 std::ranges::any_of(body.GetFaces(), isFreeFace), body.GetNbVolumes() > 0};
  // Without volumes the body has to tell whether its faces bound material, or to be closed.
  if (!has[3]) {
    // Faces that close a solid count as its boundary: a shell found solid gives 8, not 4. Stored
    // attributes can then override bits 0 to 2, but not bit 3.
    has[3] = QORPolyIsSolidBody(body) == S_OK;
    has[2] = has[2] && !has[3];
    if (const QORPolyBodyNativeAttributes* const attributes = body.GetAttributes())
      for (int dimension = 0; dimension < 3; ++dimension)
        has[dimension] = attributes->dimensions[dimension].value_or(has[dimension]);
  }
  unsigned dimensions = 0;
  for (int dimension = 0; dimension < 4; ++dimension) dimensions |= unsigned{has[dimension]} << dimension;
  return dimensions;
}

QORPolyOverlayOperand::QORPolyOverlayOperand(const QORPolyBodyOperandInfo& info, int index_,
                                             QORPolyBodyOverlay* overlay_)
    : overlay(overlay_), body(info.body), tag(info.tag), index(index_) {
  if (info.transformation) placement = *info.transformation;
  // The copy is made in placed coordinates, so later steps need not apply the placement.
  if (body) editable = QORPolyBodyCopier(QORPolyBodyCopier::Shared).DoCopy(*body, GetTransformation());
  Init();
}

// Adopts the body as both input and working body, so origins are looked up in the body being
// edited. The flag set here lets BuildPolyBody return it without converting cells.
QORPolyOverlayOperand::QORPolyOverlayOperand(QORPolyBody* ownBody, int tag_, int index_,
                                             QORPolyBodyOverlay* overlay_)
    : overlay(overlay_), body(ownBody), editable(ownBody), tag(tag_), index(index_), flags(HasEditableBody) {
  if (editable && FAILED(Poly::SubstituteWithEditableGeometry(*editable))) editable.Reset();
  Init();
}

void QORPolyOverlayOperand::Init() {
  if (!editable) return;
  if (placement && placement->IsReflection()) orientation = -1;
  dimensions = ComputeDimensions(*body);

  // A face that is a part of a mesh, or shares its mesh with another, needs one of its own to be edited.
  HRESULT result = S_OK;
  Poly::Set<const void*> meshes;
  for (QORPolyFace* const face : editable->GetFaces()) {
    QORIPolyMesh* const mesh = face->GetMesh();
    // Insert yields S_OK just for a mesh not seen before. If two faces share one QORPolyMeshImpl,
    // the first keeps it and the second is compacted into its own; a mesh of another type goes to
    // CompactFace at once.
    if (!mesh || (dynamic_cast<QORPolyMeshImpl*>(mesh) && meshes.Insert(mesh) == S_OK)) continue;
    std::vector<int> former;
    result = FirstFailure(result, Poly::CompactFace(*editable, *face, &former));
    result =
        FirstFailure(result, _formerVertices.Insert(static_cast<int>(face->GetTag()), std::move(former)));
  }
  // Welding comes before snapping, and each is skipped after a failure. The tags of welded faces
  // are kept because no cells exist yet to be marked.
  if (SUCCEEDED(result)) result = WeldSeams(*editable, _weldedFaces);
  if (GetGrid(*overlay) && SUCCEEDED(result)) result = SnapWorkingBody(*this);
  if (FAILED(result)) editable.Reset();
}

QORMathPoint QORPolyOverlayOperand::Snap(QORMathPoint position) const {
  if (const QORPolyExactArithmetic* const grid = GetGrid(*overlay)) grid->Normalize(position);
  return position;
}

void QORPolyOverlayOperand::AddDimension(int dimension) {
  // Dimension 0 is ignored; dimension 2 sets the bit of value 4.
  if (dimension >= 1 && dimension <= 3) dimensions |= 1u << dimension;
}

// ---- cells ----

HRESULT QORPolyOverlayOperand::InitCells() {
  // On later calls the cells stay, and the faces just adapt to the present number of operands.
  if (!_hasCells) return CreateAllCells();
  for (QORPolyOverlayFace* const face : faces) face->ResizeOperands(overlay->GetNbOperands());
  return S_OK;
}

HRESULT QORPolyOverlayOperand::CreateAllCells() {
  if (!editable) return E_FAIL;
  _hasCells = true;
  // Vertices come before edges because AddEdgeCell asks for the vertex cells of its ends.
  for (QORPolyVolume* const volume : editable->GetVolumes()) AddVolumeCell(volume);
  for (QORPolyFace* const face : editable->GetFaces()) AddFaceCell(face);
  for (QORPolyVertex* const vertex : editable->GetVertices()) AddVertexCell(vertex);
  for (QORPolyEdge* const edge : editable->GetEdges()) AddEdgeCell(edge);
  for (const int faceTag : _weldedFaces) _cellsByTag[faceTag]->SetModified();
  // Snapping may have moved points in any cell but a volume, so they all count as modified.
  if (GetGrid(*overlay))
    for (QORPolyOverlayCell* const cell : _cellsByTag)
      if (cell && !cell->AsVolume()) cell->SetModified();
  return S_OK;
}

template <class Cell>
Cell* QORPolyOverlayOperand::FindOrigin(const Cell* cell) const {
  // The input body is searched with the working cell's own tag, so this depends on both bodies
  // sharing tags.
  return cell ? static_cast<Cell*>(body->FindCell(cell->GetDimension(), cell->GetTag())) : nullptr;
}

template <class Cell>
Cell* QORPolyOverlayOperand::Register(Cell* cell, std::vector<Cell*>& list) {
  if (!cell) return nullptr;
  // One table serves cells of all dimensions and grows as needed; unused tags hold null, which
  // loops over it must test for.
  const unsigned cellTag = cell->cell->GetTag();
  if (cellTag >= _cellsByTag.size()) _cellsByTag.resize(cellTag + 1);
  _cellsByTag[cellTag] = cell;
  list.push_back(cell);
  return cell;
}

QORPolyOverlayVolume* QORPolyOverlayOperand::AddVolumeCell(QORPolyVolume* volume) {
  return Register(overlay->CreateVolumeCell(this, volume, FindOrigin(volume)), volumes);
}

QORPolyOverlayFace* QORPolyOverlayOperand::AddFaceCell(QORPolyFace* face) {
  // A null face or one of another body gets no cell, nor does a face whose mesh is not a
  // QORPolyMeshImpl.
  if (!face || face->GetBody() != editable.get() || !dynamic_cast<QORPolyMeshImpl*>(face->GetMesh()))
    return nullptr;
  return Register(overlay->CreateFaceCell(this, face, FindOrigin(face)), faces);
}

QORPolyOverlayEdge* QORPolyOverlayOperand::AddEdgeCell(QORPolyEdge* edge, QORPolyEdge* origin) {
  if (!edge || edge->GetBody() != editable.get()) return nullptr;
  QORPolyOverlayEdge* const cell =
      Register(overlay->CreateEdgeCell(this, edge, origin ? origin : FindOrigin(edge)), edges);
  // The tips of its ends may be older than the edge.
  for (QORPolyOverlayVertex* const end : {cell->GetStartVertexCell(), cell->GetEndVertexCell()})
    if (end && end->tip) end->AttachTip(end->tip);
  return cell;
}

QORPolyOverlayVertex* QORPolyOverlayOperand::AddVertexCell(QORPolyVertex* vertex, QORPolyVertex* origin) {
  if (!vertex || vertex->GetBody() != editable.get()) return nullptr;
  return Register(overlay->CreateVertexCell(this, vertex, origin ? origin : FindOrigin(vertex)), vertices);
}

QORPolyOverlayFace* QORPolyOverlayOperand::FindFace(const QORPolyFace* face) const {
  return static_cast<QORPolyOverlayFace*>(FindCell(face));
}

QORPolyOverlayEdge* QORPolyOverlayOperand::FindEdge(const QORPolyEdge* edge) const {
  return static_cast<QORPolyOverlayEdge*>(FindCell(edge));
}

QORPolyOverlayVertex* QORPolyOverlayOperand::FindVertex(const QORPolyVertex* vertex) const {
  return static_cast<QORPolyOverlayVertex*>(FindCell(vertex));
}

QORPolyOverlayCell* QORPolyOverlayOperand::GetOrCreateCell(QORPolyCell* cell) {
  if (QORPolyOverlayCell* const found = FindCell(cell)) return found;
  if (!cell || cell->GetBody() != editable.get()) return nullptr;
  if (QORPolyFace* const face = cell->CastToFace()) return AddFaceCell(face);
  if (QORPolyEdge* const edge = cell->CastToEdge()) return AddEdgeCell(edge);
  if (QORPolyVertex* const vertex = cell->CastToVertex()) return AddVertexCell(vertex);
  return AddVolumeCell(cell->CastToVolume());
}

QORPolyOverlayVertex* QORPolyOverlayOperand::GetOrAddVertexCell(QORPolyVertex* vertex) {
  return static_cast<QORPolyOverlayVertex*>(GetOrCreateCell(vertex));
}

QORPolyOverlayEdge* PolyOverlay::GetOrCreateEdgeCell(QORPolyOverlayOperand* operand, QORPolyEdge* edge) {
  return static_cast<QORPolyOverlayEdge*>(operand->GetOrCreateCell(edge));
}

QORPolyOverlayFace* PolyOverlay::GetOrCreateFaceCell(QORPolyOverlayOperand* operand, QORPolyFace* face) {
  return static_cast<QORPolyOverlayFace*>(operand->GetOrCreateCell(face));
}

HRESULT QORPolyOverlayOperand::RemoveCell(QORPolyOverlayCell*& cell) {
  if (!cell) return S_FALSE;
  HRESULT result = cell->DetachAll();
  // Implicit elements are not attached to their cell, but they point to it.
  if (overlay->GetNbImplicitTips() > 0 || overlay->GetNbImplicitBars() > 0) {
    // Elements are collected first, as removing them changes the ranges being iterated.
    std::vector<QORPolyOverlayElement*> implicit;
    for (QORPolyOverlayBar* const bar : overlay->Bars())
      if (bar->cell == cell) implicit.push_back(bar);
    for (QORPolyOverlayTip* const tip : overlay->Tips())
      if (tip->cell == cell) implicit.push_back(tip);
    for (QORPolyOverlayElement* const element : implicit)
      result = FirstFailure(result, overlay->RemoveElement(element));
  }
  // Up to here the cell stays registered, so a failure leaves it findable. Observers are told
  // next, while the cell still exists; its tag is needed to clear the table before the overlay
  // gives it up.
  if (FAILED(result)) return result;

  overlay->NotifyObserversBackwards(&ElementObserver::RemoveCell, cell);
  _cellsByTag[cell->cell->GetTag()] = nullptr;
  if (cell->AsVolume()) std::erase(volumes, cell->AsVolume());
  if (cell->AsFace()) std::erase(faces, cell->AsFace());
  if (cell->AsEdge()) std::erase(edges, cell->AsEdge());
  if (cell->AsVertex()) std::erase(vertices, cell->AsVertex());
  return overlay->RemoveCell(cell);
}

// ---- editing ----

QORPolyBody* QORPolyOverlayOperand::BuildPolyBody() {
  if (flags & HasEditableBody) return editable.get();
  for (QORPolyOverlayCell* const cell : _cellsByTag)
    if (cell && FAILED(MakeEditable(*cell))) return nullptr;
  // The flags are set after all cells have been converted, so a failed call leaves them unset and
  // the next one tries again.
  for (QORPolyOverlayCell* const cell : _cellsByTag)
    if (cell) cell->flags |= QORPolyOverlayCell::HasEditableBody;
  flags |= HasEditableBody;
  return editable.get();
}

HRESULT QORPolyOverlayOperand::PropagateReactToSetVertexPosition(QORPolyOverlayCell& cell, int vertex,
                                                                 const QORMathPoint& position) {
  const QORMathPoint target = Snap(position);
  // The vertex may belong to a bounding cell: a face's corner is moved through its vertex cell, so
  // that the other incident cells follow.
  QORPolyOverlayCell& owner = *cell.GetOwnerOfVertex(vertex);
  if (FAILED(MakeEditable(owner))) return E_FAIL;
  _isMovingVertex = true;
  const HRESULT result = Poly::MovePoint(owner.cell, vertex, target);
  // Lowered before the result is tested, so a failed move can't leave it raised.
  _isMovingVertex = false;
  if (FAILED(result)) return result;

  overlay->SetState(QORPolyBodyOverlay::ExactPoints, false);
  QORPolyOverlayVertex* const corner = owner.AsVertex();
  if (corner) corner->SetPosition(target);
  ForEachFaceVertex(owner, vertex,
                    [](QORPolyOverlayFace* face, int faceVertex) { face->RefreshAroundVertex(faceVertex); });
  IterateOnIncidentEdgeCells(&owner, [&](QORPolyOverlayEdge* edge) {
    if (!edge->curve) return S_OK;
    if (!corner) RefreshAroundVertex(*edge, vertex);
    // At a corner the edge has its own number for the vertex. A closed edge starts and ends there,
    // so both ends are refreshed.
    if (edge->IsStartVertex(corner)) RefreshAroundVertex(*edge, edge->curve->GetFirstVertex());
    if (edge->IsEndVertex(corner)) RefreshAroundVertex(*edge, edge->curve->GetLastVertex());
    return S_OK;
  });
  if (QORPolyOverlayTip* const tip = owner.GetTip(vertex)) tip->RefreshPosition();
  // Told last, when positions, bars and tips agree with the new point.
  overlay->NotifyCellObservers(&CellEditObserver::ReactToCellChange, &owner, vertex);
  return S_OK;
}
