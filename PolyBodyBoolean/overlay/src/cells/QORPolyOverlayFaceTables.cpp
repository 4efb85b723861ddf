// What the stages find out about a face and its triangles.

#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayTriangleBoxTable.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTrianglePointTable.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;

// ---- winding numbers of the whole face ----

HRESULT QORPolyOverlayFace::SetBackWN(int wn, int operandIndex) {
  // A winding number is fixed once. Setting 1 and then 1 again gives S_OK and then S_FALSE, while
  // a following 0 gives E_FAIL and leaves the 1 in place.
  SideRecord& record = side[operandIndex];
  if (record.fixed) return record.back == wn ? S_FALSE : E_FAIL;
  record.back = wn;
  record.fixed = true;
  return S_OK;
}

HRESULT QORPolyOverlayFace::SetBackWNGetFrontWN(int& wn, int operandIndex) {
  const HRESULT result = SetBackWN(wn, operandIndex);
  // Takes the back value in and hands the front value out: with a jump of 1, 0 becomes 1. The
  // value is changed even if setting it failed, so check the result before using it.
  wn += jump[operandIndex];
  return result;
}

HRESULT QORPolyOverlayFace::SetFrontWN(int& wn, int operandIndex) {
  // Only the back value is stored, so a front value is converted first: with a jump of 1, front 1
  // is stored as back 0, and the caller's variable changes too.
  wn -= jump[operandIndex];
  return SetBackWN(wn, operandIndex);
}

HRESULT QORPolyOverlayFace::SetAllBackWN(std::span<const int> wns) {
  // One value per operand is required. The loop stops at the first contradiction, and operands set
  // before it stay fixed.
  if (wns.size() != side.size()) return E_FAIL;
  HRESULT result = S_OK;
  for (std::size_t i = 0; i < wns.size() && SUCCEEDED(result); ++i)
    result = SetBackWN(wns[i], static_cast<int>(i));
  return result;
}

void QORPolyOverlayFace::ResetWN(int operandIndex) {
  SideRecord& record = side[operandIndex];
  // The old back value remains in the record, so it means something only while fixed is true.
  record.fixed = record.backExcluded = record.frontExcluded = false;
  if (states) states->ClearAllSideFlags(operandIndex);
}

void QORPolyOverlayFace::ResetAllWN() {
  for (int i = 0; i < static_cast<int>(side.size()); ++i) ResetWN(i);
}

// An untouched face has one volume on each side, held in back and front; otherwise the volumes are
// held per triangle and the whole table is dropped.
void QORPolyOverlayFace::ResetVolumes() {
  if (IsUntouched())
    back = front = 0;
  else
    FreeVolumePairs();
}

// ---- tables ----

TriangleIndexMap* QORPolyOverlayFace::GetTriangleIndexTable() {
  // The tables of this face are built on this one map, so it is made once and kept. Empty slots of
  // the mesh are left out.
  if (rows) return rows.get();
  auto map = std::make_unique<TriangleIndexMap>();
  map->Reserve(mesh->GetMaxTriangleIndex());
  for (int triangle = 1, row; triangle <= mesh->GetMaxTriangleIndex(); ++triangle)
    if (mesh->GetTriangleInSlot(triangle)) map->Insert(triangle, row);
  rows = std::move(map);
  return rows.get();
}

TriangleBoxTable* QORPolyOverlayFace::ComputeTriangleBoxes() {
  // Each call replaces the former table and computes the boxes of all triangles again. Triangles
  // whose points cannot be read get no box.
  boxes = std::make_unique<TriangleBoxTable>(*GetTriangleIndexTable());
  QORMathPoint a, b, c;
  for (const int triangle : QORIPolyMeshTriangleIterator(*mesh))
    if (SUCCEEDED(mesh->GetTrianglePoints(triangle, a, b, c))) boxes->SetTriangleBox(triangle, a, b, c);
  return boxes.get();
}

TrianglePointTable* QORPolyOverlayFace::ComputeTriangleNormals() {
  triangleNormals = std::make_unique<TrianglePointTable>(*GetTriangleIndexTable());
  QORMathPoint a, b, c;
  for (const int triangle : QORIPolyMeshTriangleIterator(*mesh))
    if (SUCCEEDED(mesh->GetTrianglePoints(triangle, a, b, c)))
      triangleNormals->SetTrianglePoint(triangle, QORPolyComputeTriangleNormal(a, b, c));
  return triangleNormals.get();
}

// Updates only what has been computed before. Colinearity is tested again just for triangles with
// a nonzero side count, so untested ones remain untested. With nothing to update, the points are
// not even fetched.
void QORPolyOverlayFace::RefreshTriangleData(int triangle) {
  const bool wasTested = states && states->GetSideCount(triangle) != 0;
  QORMathPoint a, b, c;
  if (!(boxes || triangleNormals || wasTested) || FAILED(mesh->GetTrianglePoints(triangle, a, b, c))) return;
  if (boxes) boxes->SetTriangleBox(triangle, a, b, c);
  if (triangleNormals) triangleNormals->SetTrianglePoint(triangle, QORPolyComputeTriangleNormal(a, b, c));
  if (wasTested)
    states->SetSided(triangle, QORPolyExactArithmetic(QORPolyExactArithmetic::Floating).AreColinear(a, b, c));
}

TriangleStateTable* QORPolyOverlayFace::CreateTriangleStateTable() {
  // The table starts with the face's own jump and the current number of operands; ResizeOperands
  // widens it later if needed.
  states = std::make_unique<TriangleStateTable>(*GetTriangleIndexTable(), jump[operand->index],
                                                operand->index, static_cast<int>(jump.size()));
  return states.get();
}

TrianglePairTable* QORPolyOverlayFace::CreateVolumePairTable() {
  volumePairs = std::make_unique<TrianglePairTable>(*GetTriangleIndexTable());
  return volumePairs.get();
}

TriangleListTable* QORPolyOverlayFace::CreateTriangleListTable() {
  lists = std::make_unique<TriangleListTable>(this, *GetTriangleIndexTable());
  return lists.get();
}

void QORPolyOverlayFace::FreeTriangleBoxes() { boxes.reset(); }
void QORPolyOverlayFace::FreeTriangleNormals() { triangleNormals.reset(); }
void QORPolyOverlayFace::FreeVolumePairs() { volumePairs.reset(); }

ExactVertexCache* QORPolyOverlayFace::GetExactVertexCache() {
  if (!exact) exact = std::make_unique<ExactVertexCache>(*this);
  return exact.get();
}

// ---- marks and result faces ----

void QORPolyOverlayFace::SetTriangleBarMark(int triangle, int bar) {
  GetTriangleStateTable()->SetEdgeFlag(triangle, bar);
  // The flag records that marks may exist; ClearVisitedFlags takes it back.
  flags |= HasTriangleMarks;
}

bool QORPolyOverlayFace::TestTriangleBarMark(int triangle, int bar) const {
  // Without a state table no mark can have been set, so the answer is false and no table is
  // created.
  return states && states->HasEdgeFlag(triangle, bar);
}

void QORPolyOverlayFace::ClearTriangleBarMarks(int triangle) {
  if (states) states->ClearEdgeFlags(triangle);
}

void QORPolyOverlayFace::MarkTriangleVisited(int triangle) {
  GetTriangleStateTable()->SetTriangleFlag(triangle);
  flags |= HasTriangleMarks;
}

bool QORPolyOverlayFace::IsTriangleVisited(int triangle) const {
  return states && states->HasTriangleFlag(triangle);
}

void QORPolyOverlayFace::ClearTriangleVisited(int triangle) {
  if (states) states->ClearTriangleFlag(triangle);
}

void QORPolyOverlayFace::ClearVisitedFlags() {
  if (states) states->ClearAllEdgeFlags();
  flags &= ~(Visited | HasTriangleMarks);
}

QORPolyFace* QORPolyOverlayFace::GetTriangleResultTag(int triangle) const {
  // A tag for the whole face takes precedence over the tags of its triangles, which count only
  // while resultTag is null.
  return resultTag ? resultTag : states ? states->GetValue(triangle) : nullptr;
}

void QORPolyOverlayFace::SetTriangleResultTag(int triangle, QORPolyFace* tag) {
  GetTriangleStateTable()->SetValue(triangle, tag);
  flags |= HasResultTags;
}

void QORPolyOverlayFace::ResetTriangleMarks() {
  ClearVisitedFlags();
  // Both the common tag and the values per triangle must go, because GetTriangleResultTag falls
  // back from one to the other.
  resultTag = nullptr;
  if (states) states->ClearAllValues();
  flags &= ~HasResultTags;
}
