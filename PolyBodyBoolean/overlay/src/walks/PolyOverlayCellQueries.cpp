/*
 * Answers questions about overlay cells: who owns a vertex or bar, which vertices are neighbours,
 * which cells bound which, and what the operands contain. The owner lookups take vertex numbers of
 * the given cell and pass back the owner with the numbers used there. IsSubCellOf is the common
 * test of incidence, through which CollectCommonFaceCells and CountCommonEdgeCells filter their
 * walks. Vertex number 0 stands for no vertex.
 */
#include "PolyOverlayCellQueries.h"

#include "PolyOverlayCellWalks.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayMeshRings.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyQueries.h"

namespace PolyOverlay {

namespace {

template <class Uses>
bool IsUsedBy(const Uses& uses, const QORPolyCell* face) {
  return std::any_of(uses.begin(), uses.end(), [face](const auto& use) { return use.face == face; });
}

}  // namespace

QORPolyCell* GetBodyCellOfVertex(const QORPolyOverlayCell* cell, int vertex, int& number) {
  number = vertex;
  return cell ? cell->GetOwnerOfVertex(number)->cell : nullptr;
}

QORPolyOverlayCell* GetOverlayCellOfVertex(const QORPolyOverlayCell* cell, int& vertex) {
  return cell ? cell->GetOwnerOfVertex(vertex) : nullptr;
}

QORPolyOverlayEdge* FindEdgeOfBar(const QORPolyOverlayFace* face, int a, int b, int& edgeA, int& edgeB) {
  // `a` and `b` are copies that the lookup may renumber, so edgeA and edgeB stay untouched when
  // the bar lies on no edge.
  QORPolyOverlayEdge* const edge = face->GetOwnerOfBar(a, b)->AsEdge();
  if (!edge) return nullptr;
  edgeA = a;
  edgeB = b;
  return edge;
}

QORPolyCell* GetBodyCellOfBar(const QORPolyOverlayCell* cell, int a, int b, int& ownerA, int& ownerB) {
  ownerA = a;
  ownerB = b;
  const QORPolyOverlayCell* const owner = GetOverlayCellOfBar(cell, ownerA, ownerB);
  return owner ? owner->cell : nullptr;
}

QORPolyOverlayCell* GetOverlayCellOfBar(const QORPolyOverlayCell* cell, int& a, int& b) {
  return cell ? cell->GetOwnerOfBar(a, b) : nullptr;
}

Bar GetBarKeyOfCell(const QORPolyOverlayCell* cell, int a, int b) { return MakeBarKey(cell, a, b); }

bool AreAdjacentVertices(const QORPolyOverlayCell* cell, int a, int b) {
  if (!cell) return false;
  if (const QORPolyOverlayEdge* const edge = cell->AsEdge()) return IsNextVertexOnEdge(edge, a, b);
  const QORPolyOverlayFace* const face = cell->AsFace();
  if (!face) return false;
  // While a face is being cut, the new bars of its edges have no triangles yet.
  return !GetTrianglesAtBar(face, a, b).IsEmpty() || FindEdgeOfBar(face, a, b, a, b);
}

bool IsNextVertexOnEdge(const QORPolyOverlayEdge* edge, int a, int b) {
  // The neighbours start as 0, and the end of an open curve may leave one so. Without this test, b
  // = 0 would pass as a neighbour there.
  if (a == 0 || b == 0) return false;
  int previous = 0, next = 0;
  edge->GetCurveNeighbours(a, previous, next);
  return b == previous || b == next;
}

int RotateTriangleToVertex(int vertex, int corners[3]) {
  // Without branches, whose outcome the processor could not guess.
  const int a = corners[0], b = corners[1], c = corners[2];
  // Gives 0, 1 or 2 for the first, second or third corner. A vertex that is no corner also gives
  // 2, so the caller must pass one that is. For corners 4, 7, 9 and vertex 7 it is 1 + (1 & 0) =
  // 1.
  const int place = (a != vertex) + ((a != vertex) & (b != vertex));
  // Reading three entries from `place` on keeps the cyclic order and so the orientation: 4, 7, 9,
  // 4, 7 read from 1 gives 7, 9, 4.
  const int twice[5] = {a, b, c, a, b};
  for (int i = 0; i < 3; ++i) corners[i] = twice[place + i];
  return place;
}

QORPolyOverlayFace* GetIncidentFaceCell(QORPolyOverlayCell* cell) {
  QORPolyOverlayFace* first = nullptr;
  IterateOnIncidentFaceCells(cell, [&](QORPolyOverlayFace* face) {
    first = face;
    return E_FAIL;  // ends the walk
  });
  return first;
}

void CollectIncidentFaceCells(QORPolyOverlayCell* cell, KeySet<QORPolyOverlayFace*>& faces) {
  IterateOnIncidentFaceCells(cell, [&](QORPolyOverlayFace* face) { return faces.Insert(face); });
}

// Appends to `faces` without clearing it. Cell b may itself be a face, as a cell counts as part of
// itself.
void CollectCommonFaceCells(QORPolyOverlayCell* a, QORPolyOverlayCell* b,
                            std::vector<QORPolyOverlayFace*>& faces) {
  IterateOnIncidentFaceCells(a, [&](QORPolyOverlayFace* face) {
    if (IsSubCellOf(b, face)) faces.push_back(face);
    return S_OK;
  });
}

// Tests vertex in edge, vertex in face and edge in face; other pairs of different cells give
// false. The uses name body faces, hence the comparison with b->cell.
bool IsSubCellOf(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b) {
  if (!a || !b) return false;
  if (a == b) return true;
  if (const QORPolyOverlayVertex* const vertex = a->AsVertex()) {
    if (const QORPolyOverlayEdge* const edge = b->AsEdge())
      return edge->IsStartVertex(vertex) || edge->IsEndVertex(vertex);
    return b->AsFace() && IsUsedBy(vertex->GetPolyVertex()->GetPointUses(), b->cell);
  }
  const QORPolyOverlayEdge* const edge = a->AsEdge();
  return edge && b->AsFace() && IsUsedBy(edge->GetPolyEdge()->GetUses(), b->cell);
}

int CountCommonEdgeCells(const QORPolyOverlayVertex* a, const QORPolyOverlayVertex* b) {
  int count = 0;
  for (const QORPolyOverlayEdge* const edge : VertexEdgeCellIterator(a)) count += IsSubCellOf(b, edge);
  return count;
}

double GetMaxSagOfCells(const QORPolyBodyOverlay& overlay, const KeySet<unsigned>& cellIds) {
  // Stays -1 if none of the ids has a cell, which tells that case from a sag of 0.
  double largest = -1;
  // A body has one sag for all its cells.
  for (const unsigned id : cellIds)
    if (const QORPolyOverlayCell* const cell = overlay.GetCell(id))
      largest = std::max(largest, QORPolyGetSag(*(cell->origin ? cell->origin : cell->cell)->GetBody()));
  return largest;
}

int GetMaxOperandDimension(const QORPolyBodyOverlay& overlay) {
  unsigned dimensions = 0;
  // The masks are merged first, so the highest kind in any operand wins: free edges in one and
  // free faces in another give 2.
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands()) dimensions |= operand->dimensions;
  if (dimensions & QORPolyOverlayOperand::Solids) return 3;
  if (dimensions & QORPolyOverlayOperand::FreeFaces) return 2;
  return dimensions & QORPolyOverlayOperand::FreeEdges ? 1 : 0;
}

bool HasOperandWithVolumeList(const QORPolyBodyOverlay& overlay) {
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands())
    if (!operand->volumes.empty()) return true;
  return false;
}

int CountProcessedFaces(const QORPolyBodyOverlay& overlay) {
  int count = 0;
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands())
    count += CountProcessedFaces(operand);
  return count;
}

int CountProcessedFaces(const QORPolyOverlayOperand* operand) {
  int count = 0;
  for (const QORPolyOverlayFace* const face : operand->faces)
    if (face->flags & QORPolyOverlayFace::Reached) ++count;
  return count;
}

int CountFaceTriangles(const QORPolyBodyOverlay& overlay) {
  int count = 0;
  for (const QORPolyOverlayFace* const face : OperandFaceIterator(overlay)) count += CountFaceTriangles(face);
  return count;
}

int CountFaceTriangles(const QORPolyOverlayFace* face) { return face->mesh->GetNbTriangles(); }

}  // namespace PolyOverlay
