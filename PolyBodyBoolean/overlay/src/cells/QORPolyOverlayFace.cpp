// The face's mesh, numbers and records. Its classification data are in QORPolyOverlayFaceTables.cpp.

#include "QORPolyOverlayFace.h"

#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayFaceMeshObserver.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayTriangleBoxTable.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTrianglePointTable.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORAssert.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyCellQueries.h"
#include "RecordMaps.h"

using namespace PolyOverlay;

namespace {

// The comparison is exact, without tolerance. An unreadable normal gives false, and so does a mesh
// without vertices, since no first value was found.
bool HaveOneValue(const QORIPolyMesh& mesh, const QORIPolySurfaceVertexNormalLayer& normals) {
  std::optional<QORMathVector> first;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
    QORMathVector normal;
    if (FAILED(normals.Get(vertex, normal)) || (first && *first != normal)) return false;
    first = normal;
  }
  return first.has_value();
}

}  // namespace

QORPolyOverlayFace::QORPolyOverlayFace(QORPolyOverlayOperand* operand_, QORPolyCell* face,
                                       QORPolyCell* origin_, unsigned id_)
    : QORPolyOverlayCell(operand_, face, origin_, id_),
      vertexCells(static_cast<const QORPolyFacePlaces*>(GetPolyFace()->GetSurfaceVertexCellLayer().get())) {
  // The size covers this operand's own index even if the overlay does not count it yet: with a
  // count of 1 and index 1 there are two entries. The next lines index jump by it.
  ResizeOperands(std::max(GetOverlay().GetNbOperands(), operand->index + 1));
  // A face of a solid raises the winding number by one from back to front; for other operands the
  // jump keeps its initial value.
  if (operand->dimensions == QORPolyOverlayOperand::Solids) jump[operand->index] = 1;
  if (HasTwinVolumeOrbit()) filiation[0] = filiation[1] = 0;
  BindMesh();
  // Taken before the overlay adds vertices, so GetOriginVertex can tell later vertices by their
  // higher numbers.
  _nbInitialVertices = mesh->GetMaxVertexIndex();
  if (normals && HaveOneValue(*mesh, *normals)) flags |= HasOneNormal;
  if (flags & HasEditableBody) SetModified();
}

QORPolyOverlayFace::~QORPolyOverlayFace() {
  // A listener exists only if a mesh that was not frozen has been bound.
  if (listener) mesh->UnregisterObserver(listener.get());
}

// Refreshes everything taken from the mesh together, so that neighborhood and normals do not refer
// to a former mesh. A frozen mesh gets no listener and leaves the face without the Editable flag.
void QORPolyOverlayFace::BindMesh() {
  mesh = dynamic_cast<QORPolyMeshImpl*>(GetPolyFace()->GetMesh());
  QOR_ASSERT(mesh);
  neighborhood = mesh->GetVertexFacetNeighborhood();
  normals = mesh->GetVertexNormalLayer();
  if (mesh->IsFrozen()) return;
  listener = std::make_unique<FaceMeshObserver>(*this);
  mesh->RegisterObserver(listener.get());
  flags |= Editable;
}

QORPolyMeshImpl* QORPolyOverlayFace::RebuildEditableMesh() {
  // Besides saving work, this keeps an editable mesh from being bound and observed a second time.
  if (IsEditable()) return mesh.get();
  if (FAILED(Poly::SubstituteWithEditableGeometry(*operand->editable, *GetPolyFace()))) return nullptr;
  // The substitution gives the face another mesh, so the pointers held here must be fetched again
  // before the mesh is returned.
  BindMesh();
  return mesh.get();
}

bool QORPolyOverlayFace::HasTwinVolumeOrbit() const {
  return std::ranges::any_of(GetPolyFace()->GetVolumeUses(), [](const QORPolyFace::VolumeUse& use) {
    return use.qualifier == Poly::BothSidesOrbit;
  });
}

void QORPolyOverlayFace::ResizeOperands(int nbOperands) {
  // The arrays only grow, so entries already set survive. The state table is widened with them
  // because it also keeps data per operand.
  if (nbOperands <= static_cast<int>(jump.size())) return;
  jump.resize(nbOperands);
  side.resize(nbOperands);
  if (states) states->SetOperandCount(nbOperands);
}

bool QORPolyOverlayFace::IsUntouched() const {
  // Changes of single triangles are recorded in the state table, so the face flag alone would not
  // be enough.
  return !(flags & Touched) && !(states && states->IsModified());
}

// ---- numbers ----

int QORPolyOverlayFace::GetVertexIndex(const QORPolyOverlayCell* other, int vertex) const {
  // A number of this face passes through unchecked; numbers of edges go through the edge's line on
  // this face, and vertex cells through their point on it.
  if (other == this) return vertex;
  if (!other) return 0;
  const QORPolyOverlayEdge* const edge = other->AsEdge();
  return edge ? GetEdgeVertex(edge, vertex) : GetVertexIndexOfVertexCell(other->AsVertex());
}

// A face reports its bars from low to high, whereas an edge reports the direction of its curve.
HRESULT QORPolyOverlayFace::GetBarVertices(int bar, int& a, int& b) const {
  const BarTable::Entry* const entry = bars.Get(bar);
  if (!entry) return E_FAIL;
  a = entry->low;
  b = entry->high;
  return S_OK;
}

// Goes down in up to two steps, from face to edge and from edge to end vertex. If the operand has
// no cell for what lies under the vertex, the face is the owner and the number stays.
QORPolyOverlayCell* QORPolyOverlayFace::GetOwnerOfVertex(int& vertex) const {
  QORPolyCell* under = vertexCells->Find(vertex);
  QORPolyOverlayCell* const owner = operand->FindCell(under);
  if (!owner) return const_cast<QORPolyOverlayFace*>(this);
  // The edge compares the number with the ends of its curve, so it must be changed from a face
  // number to a curve number first.
  if (owner->AsEdge()) vertexCells->GetCell(vertex, under, vertex);
  return owner->GetOwnerOfVertex(vertex);
}

// Both ends on the border are not enough, since a bar can cross the face between two border
// vertices. The numbers a and b are replaced by curve numbers only when an edge is returned;
// otherwise they remain face numbers.
QORPolyOverlayCell* QORPolyOverlayFace::GetOwnerOfBar(int& a, int& b) const {
  QORPolyEdge* polyEdge = nullptr;
  int atA = 0, atB = 0;
  const bool isOnEdge = vertexCells->Find(a) && vertexCells->Find(b) &&
                        Poly::IsBarOnAnEdge(*vertexCells, a, b, polyEdge, atA, atB);
  QORPolyOverlayEdge* const edge = isOnEdge ? operand->FindEdge(polyEdge) : nullptr;
  if (!edge) return const_cast<QORPolyOverlayFace*>(this);
  a = atA;
  b = atB;
  return edge;
}

int QORPolyOverlayFace::GetOriginTriangle(int triangle) const {
  // A frozen mesh is still the caller's, or a placed copy of it; parents that it knows are not ours.
  return mesh->IsFrozen() ? triangle : mesh->GetParentTriangle(triangle);
}

int QORPolyOverlayFace::GetOriginVertex(int vertex) const {
  // Vertices added since construction have no origin and give 0. Numbers start at 1 but the vector
  // at 0, so vertex 1 reads entry 0.
  if (vertex < 1 || vertex > _nbInitialVertices) return 0;
  const std::vector<int>* const former = operand->GetFormerVertices(*GetPolyFace());
  return former ? (*former)[vertex - 1] : vertex;
}

// ---- records ----

QORPolyOverlayTip* QORPolyOverlayFace::GetTip(int vertex) const { return tips.Find(vertex); }

QORPolyOverlayBar* QORPolyOverlayFace::GetBar(int bar) const {
  const BarTable::Entry* const entry = bars.Get(bar);
  return entry ? entry->bar : nullptr;
}

QORPolyOverlayTriangle* QORPolyOverlayFace::GetTriangle(int triangle) const {
  return triangles.Find(triangle);
}

QORPolyOverlayTip* QORPolyOverlayFace::GetOrAddTip(int vertex) {
  QORPolyOverlayTip* const tip = GetTip(vertex);
  return tip ? tip : AddTipOnOwner(*this, vertex);
}

QORPolyOverlayBar* QORPolyOverlayFace::GetOrAddBar(int number) {
  QORPolyOverlayBar* bar = GetBar(number);
  int a, b;
  if (bar || FAILED(GetBarVertices(number, a, b))) return bar;
  QORPolyOverlayCell* const owner = GetOwnerOfBar(a, b);
  // A bar on the border gets its record from the edge, which mirrors it into its faces. At this
  // point a and b are already curve numbers, as the edge expects.
  if (owner != this) return owner->GetOrAddBar(a, b);
  GetOverlay().AddBarFromCell(this, number, bar);
  return bar;
}

QORPolyOverlayTriangle* QORPolyOverlayFace::GetOrAddTriangle(int number) {
  QORPolyOverlayTriangle* triangle = GetTriangle(number);
  // Numbers that are not triangles of the mesh create no record and give null.
  if (!triangle && mesh->IsTriangle(number)) GetOverlay().AddTriangle(this, number, triangle);
  return triangle;
}

HRESULT QORPolyOverlayFace::AttachTip(QORPolyOverlayTip* tip) {
  tips.Set(tip->index, tip);
  return S_OK;
}

HRESULT QORPolyOverlayFace::DetachTip(QORPolyOverlayTip* tip) {
  tips.Set(tip->index, nullptr);
  return S_OK;
}

HRESULT QORPolyOverlayFace::AttachBar(QORPolyOverlayBar* bar) {
  // Fails for a number the table does not know; the entry has to be added beforehand.
  return bars.SetBar(bar->index, bar) ? S_OK : E_FAIL;
}

HRESULT QORPolyOverlayFace::DetachBar(QORPolyOverlayBar* bar) {
  // The record of an edge may have taken the place.
  return GetBar(bar->index) == bar ? bars.Remove(bar->index) : S_FALSE;
}

HRESULT QORPolyOverlayFace::AttachTriangle(QORPolyOverlayTriangle* triangle) {
  triangles.Set(triangle->index, triangle);
  return S_OK;
}

HRESULT QORPolyOverlayFace::DetachTriangle(QORPolyOverlayTriangle* triangle) {
  triangles.Set(triangle->index, nullptr);
  return S_OK;
}

// Triangles go first, then bars, then tips. Each group is processed even if an earlier one failed.
HRESULT QORPolyOverlayFace::DetachAll() {
  HRESULT result = RemoveOwnRecords(*this, triangles.GetRecords());
  result = FirstFailure(result, RemoveOwnRecords(*this, bars.GetBars()));
  return FirstFailure(result, RemoveOwnRecords(*this, tips.GetRecords()));
}

// Brings everything derived from a vertex position up to date after the vertex has moved. Records
// and tables are refreshed before the observers of the same triangle or bar are told, so they find
// the new values.
void QORPolyOverlayFace::RefreshAroundVertex(int vertex) {
  const QORPolyBodyOverlay& overlay = GetOverlay();
  // The cached exact point belongs to the old position, so it is dropped.
  if (exact) exact->SetVertexPoint(vertex, nullptr);
  QORRawCollint around;
  mesh->GetTriangleNeighborsOfVertex(vertex, around);
  for (const int triangle : around) {
    if (QORPolyOverlayTriangle* const record = GetTriangle(triangle)) record->RefreshPositions();
    RefreshTriangleData(triangle);
    overlay.NotifyCellObservers(&CellEditObserver::ReactToTriangleChange, this, triangle);
  }
  mesh->GetVertexNeighborsOfVertex(vertex, around);
  for (const int neighbor : around) {
    if (QORPolyOverlayBar* const bar = GetBar(vertex, neighbor)) bar->RefreshPositions();
    overlay.NotifyCellObservers(&CellEditObserver::ReactToBarChange, this, vertex, neighbor);
  }
  SetModified();
}

// ---- the border ----

int QORPolyOverlayFace::GetVertexIndexOfTip(const Tip& key) const {
  // The key names a vertex in the numbering of any cell, which is found by its id and then
  // translated to this face.
  return GetVertexIndex(GetOverlay().GetCell(key.cellId), key.vertex);
}

// A vertex has a separate point for each face using it. The first one belonging to this face is
// taken, and null means that the vertex does not lie on the face.
QORPolySurfaceVertex* QORPolyOverlayFace::GetFacePointAtVertex(const QORPolyOverlayVertex* vertex) const {
  if (!vertex) return nullptr;
  for (const QORPolyVertex::PointUse& use : vertex->GetPolyVertex()->GetPointUses())
    if (use.face == cell) return static_cast<QORPolySurfaceVertex*>(use.point.get());
  return nullptr;
}

QORPolySurfaceVertex* QORPolyOverlayFace::GetFacePointAtPolyVertex(const QORPolyVertex* vertex) const {
  return GetFacePointAtVertex(operand->FindVertex(vertex));
}

int QORPolyOverlayFace::GetVertexIndexOfVertexCell(const QORPolyOverlayVertex* vertex) const {
  const QORPolySurfaceVertex* const point = GetFacePointAtVertex(vertex);
  return point ? point->GetSurfaceVertex() : 0;
}

QORIPolySurfaceVertexLine* QORPolyOverlayFace::GetEdgeLine(const QORPolyOverlayEdge* edge) const {
  return edge ? QORPolySurfaceVertexLine::Cast(Poly::GetCurve(edge->GetPolyEdge(), GetPolyFace())) : nullptr;
}

QORIPolySurfaceVertexLine* QORPolyOverlayFace::GetEdgeLineOfPolyEdge(const QORPolyEdge* edge) const {
  return GetEdgeLine(operand->FindEdge(edge));
}

QORIPolySurfaceVertexLine* QORPolyOverlayFace::GetEdgeLineOfEdgeCell(QORPolyOverlayEdge* edge) {
  // The edge must be made editable first: that can replace the geometry of its faces, and a line
  // fetched earlier could belong to the former mesh.
  return edge && edge->MakeEditable() ? GetEdgeLine(edge) : nullptr;
}

int QORPolyOverlayFace::GetEdgeVertex(const QORPolyOverlayEdge* edge, int curveVertex) const {
  const QORIPolySurfaceVertexLine* const line = GetEdgeLine(edge);
  return line ? line->GetSurfaceVertex(curveVertex) : 0;
}
