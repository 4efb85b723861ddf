/*
 * Answers questions about single triangles whether or not their face has been touched. While a
 * face is untouched, its face-wide records hold for all its triangles and are read directly;
 * afterwards the state table of the face answers, with a default where there is none. Setters go
 * to the table and do not write the face-wide records. Winding numbers follow one rule throughout:
 * the front number is the back number plus the jump. The oriented variants express jumps, winding
 * numbers and volumes relative to the orientation of the triangle. Overloads that take a key or a
 * triangle record find the face and forward to the same functions.
 */
#include "PolyOverlayTriangleState.h"

#include "PolyOverlayKeys.h"
#include "PolyOverlayTrianglePairTable.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

using Face = QORPolyOverlayFace;

/// The table if it answers for the face: null while the face is untouched, or has none yet.
const TriangleStateTable* GetTable(const Face* face) {
  return face->IsUntouched() ? nullptr : face->states.get();
}

/// One number for each operand from the face-wide records, 0 where they are not fixed.
HRESULT GetFaceWideWNs(const Face* face, bool inFront, std::vector<int>& wns) {
  wns.resize(face->side.size());
  for (std::size_t i = 0; i < wns.size(); ++i)
    wns[i] = face->side[i].fixed ? face->side[i].back + (inFront ? face->jump[i] : 0) : 0;
  // S_FALSE tells the caller that the face is touched and that the numbers are still the face-wide
  // ones, for want of a table.
  return face->IsUntouched() ? S_OK : S_FALSE;
}

}  // namespace

// ---- in and out of play ----

bool IsTriangleKept(const Face* face, int triangle) {
  if (face->IsUntouched()) return face->kept;
  // A touched face without a table keeps no triangle, whereas IsTriangleForced falls back on the
  // face-wide flag in that case.
  return face->states && face->states->IsKept(triangle);
}

bool IsTriangleKept(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  const Face* const face = overlay.GetFace(key.cellId);
  return face && IsTriangleKept(face, key.triangle);
}

bool IsTriangleKeptNotForced(const Face* face, int triangle) {
  return face->states && face->states->IsActiveOrBothSideBits(triangle);
}

bool IsTriangleForced(const Face* face, int triangle) {
  // A missing face counts as forced, though the keyed IsTriangleKept reports it as not kept.
  if (!face) return true;
  const TriangleStateTable* const table = GetTable(face);
  return table ? table->GetForcedFlag(triangle) : face->kept;
}

bool IsTriangleForced(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return IsTriangleForced(overlay.GetFace(key.cellId), key.triangle);
}

bool IsTriangleForced(const QORPolyOverlayTriangle* triangle) {
  return IsTriangleForced(triangle->GetFace(), triangle->index);
}

void SetTriangleForced(Face* face, int triangle) {
  if (face) face->GetTriangleStateTable()->SetForced(triangle, true);
}

void SetTriangleForced(const QORPolyOverlayTriangle* triangle) {
  SetTriangleForced(triangle->GetFace(), triangle->index);
}

// Forces the triangle and those lying on it across its patches, so that coincident triangles
// agree. It goes one step only: mates of the mates are not followed.
void SetTriangleForcedWithMates(Face* face, int triangle) {
  SetTriangleForced(face, triangle);
  const QORPolyOverlayTriangle* const record = face ? face->GetTriangle(triangle) : nullptr;
  if (!record) return;
  for (const QORPolyCopatch* const side : record->Patches())
    if (const QORPolyOverlayTriangle* const mate = side->GetMate()->support->AsTriangle())
      SetTriangleForced(mate);
}

bool IsTriangleOneSided(const Face* face, int triangle) {
  // Only the table knows sides, so a face without one gives false.
  return face && face->states && face->states->GetSideCount(triangle) == 1;
}

bool IsTriangleOneSided(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return IsTriangleOneSided(overlay.GetFace(key.cellId), key.triangle);
}

bool IsTriangleOneSided(const QORPolyOverlayTriangle* triangle) {
  return IsTriangleOneSided(triangle->GetFace(), triangle->index);
}

void SetTriangleSided(Face* face, int triangle) {
  if (face) face->GetTriangleStateTable()->SetSided(triangle, true);
}

// ---- what the selection of a result decides ----

int GetTriangleOrientation(const Face* face, int triangle) {
  // The result is a factor, -1 for a reversed face, which the oriented functions multiply by. A
  // touched face without a table counts as 1.
  if (face->IsUntouched()) return face->reversed ? -1 : 1;
  return face->states ? face->states->GetOrientationSign(triangle) : 1;
}

int GetTriangleOrientation(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  const Face* const face = overlay.GetFace(key.cellId);
  return face ? GetTriangleOrientation(face, key.triangle) : 1;
}

void SetTriangleOrientation(Face* face, int triangle, int sign) {
  if (face) face->GetTriangleStateTable()->SetInverted(triangle, sign);
}

bool IsTriangleEnabled(const Face* face, int triangle) {
  if (face->IsUntouched()) return face->enabled;
  // Without a table no side code can have been written, so the triangle still counts as enabled.
  return !face->states || face->states->IsSideCodeUnwritten(triangle);
}

// Switching on wipes the side code together with any result side set before. Switching off only
// marks the code as written and leaves the side bits as they are.
void SetTriangleEnabled(Face* face, int triangle, bool on) {
  if (face) face->GetTriangleStateTable()->ResetSideCode(triangle, on);
}

int GetTriangleResultSide(const Face* face, int triangle) {
  if (face->IsUntouched()) return face->resultSide;
  return face->states ? face->states->GetSideCode(triangle) : 0;
}

// Marks the code as written even for side 0, the same bit that switching the triangle off sets.
void SetTriangleResultSide(Face* face, int triangle, int side) {
  if (face) face->GetTriangleStateTable()->SetSideCode(triangle, side);
}

bool IsTriangleFlag1(const Face* face, int triangle) {
  if (face->IsUntouched()) return face->flags & Face::Flag1;
  return face->states && face->states->IsMarked(triangle);
}

void UnsetAllFlag1Set(QORPolyBodyOverlay& overlay) {
  for (const QORPolyOverlayOperand* const operand : overlay.GetOperands())
    for (Face* const face : operand->faces) {
      // IsTriangleFlag1 reads the face or the table depending on whether the face is touched, so
      // both places have to be cleared.
      face->flags &= ~Face::Flag1;
      if (face->states) face->states->ClearAllMarks();
    }
}

void ClearTriangleVisited(QORPolyBodyOverlay& overlay, const Triangle& key) {
  if (Face* const face = overlay.GetFace(key.cellId)) face->ClearTriangleVisited(key.triangle);
}

// ---- jumps ----

int GetTriangleFirstWN(const Face* face, int triangle, int operand) {
  const TriangleStateTable* const table = GetTable(face);
  // The face-wide branch indexes `jump` directly, so `operand` must be a valid index there.
  return table ? table->GetFirstWN(triangle, operand) : face->jump[operand];
}

void GetTriangleFirstWNs(const Face* face, int triangle, std::vector<int>& jumps) {
  if (const TriangleStateTable* const table = GetTable(face))
    table->GetAllWN(triangle, jumps);
  else
    jumps = face->jump;
}

int GetTriangleFirstWNOfOwnOperand(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  const Face* const face = overlay.GetFace(key.cellId);
  return face ? GetTriangleFirstWN(face, key.triangle, face->operand->index) : 0;
}

// Falls back on the orientation where the jump is 0, for callers that need a direction even if the
// triangle does not change the winding number of the operand.
int GetTriangleFirstWNOrSign(const Face* face, int triangle, int operand) {
  const int jump = GetTriangleFirstWN(face, triangle, operand);
  return jump != 0 ? jump : GetTriangleOrientation(face, triangle);
}

int GetTriangleOrientedFirstWN(const Face* face, int triangle, int operand) {
  // A stored jump of 1 on an inverted triangle reads as -1.
  return GetTriangleFirstWN(face, triangle, operand) * GetTriangleOrientation(face, triangle);
}

HRESULT SetTriangleFirstWN(Face* face, int triangle, int value, int operand) {
  if (!face) return E_FAIL;
  face->GetTriangleStateTable()->SetFirstWN(triangle, operand, value);
  return S_OK;
}

HRESULT SetTriangleOrientedFirstWN(Face* face, int triangle, int value, int operand) {
  // The sign is its own inverse, so multiplying again undoes GetTriangleOrientedFirstWN: a value
  // of -1 on an inverted triangle is stored as 1.
  return face ? SetTriangleFirstWN(face, triangle, value * GetTriangleOrientation(face, triangle), operand)
              : E_FAIL;
}

HRESULT SetTriangleFirstWNs(Face* face, int triangle, std::span<const int> jumps) {
  // The table refuses a span that does not hold exactly one jump for each operand.
  return face ? face->GetTriangleStateTable()->SetAllWN(triangle, jumps) : E_FAIL;
}

// ---- winding numbers on the two sides ----

bool GetTriangleSideFlag(const Face* face, int triangle, int operand) {
  if (face->IsUntouched()) return face->side[operand].fixed;
  return face->states && face->states->GetSideFlag(triangle, operand);
}

void ClearTriangleSideFlag(Face* face, int triangle, int operand) {
  // On an untouched face this resets the operand for the whole face, since its triangles share
  // that record.
  if (face->IsUntouched())
    face->ResetWN(operand);
  else if (face->states)
    face->states->ClearSideFlag(triangle, operand);
}

// Reads the numbers without asking whether they are fixed; GetTriangleSideFlag tells that. On
// E_FAIL neither output is written.
HRESULT GetTriangleSecondAndTotalWN(const Face* face, int triangle, int operand, int& back, int& front) {
  if (face->IsUntouched()) {
    back = face->side[operand].back;
    front = back + face->jump[operand];
    return S_OK;
  }
  if (!face->states) return E_FAIL;
  back = face->states->GetSecondWN(triangle, operand);
  front = face->states->GetTotalWN(triangle, operand);
  return S_OK;
}

HRESULT GetTriangleSecondWN(const Face* face, int triangle, int operand, int& back) {
  int front;
  return GetTriangleSecondAndTotalWN(face, triangle, operand, back, front);
}

HRESULT GetTriangleTotalWN(const Face* face, int triangle, int operand, int& front) {
  int back;
  return GetTriangleSecondAndTotalWN(face, triangle, operand, back, front);
}

HRESULT GetTriangleSecondWNs(const Face* face, int triangle, std::vector<int>& backs) {
  if (!face) return E_FAIL;
  const TriangleStateTable* const table = GetTable(face);
  // The face-wide path gives 0 for operands whose sides are not fixed, so a 0 here does not prove
  // that the number is known.
  if (!table) return GetFaceWideWNs(face, false, backs);
  table->GetAllSecondWN(triangle, backs);
  return S_OK;
}

HRESULT GetTriangleSecondWNs(const QORPolyBodyOverlay& overlay, const Triangle& key,
                             std::vector<int>& backs) {
  return GetTriangleSecondWNs(overlay.GetFace(key.cellId), key.triangle, backs);
}

HRESULT GetTriangleTotalWNs(const Face* face, int triangle, std::vector<int>& fronts) {
  if (!face) return E_FAIL;
  const TriangleStateTable* const table = GetTable(face);
  if (!table) return GetFaceWideWNs(face, true, fronts);
  table->GetAllTotalWN(triangle, fronts);
  return S_OK;
}

HRESULT GetTriangleTotalWNs(const QORPolyBodyOverlay& overlay, const Triangle& key,
                            std::vector<int>& fronts) {
  return GetTriangleTotalWNs(overlay.GetFace(key.cellId), key.triangle, fronts);
}

HRESULT UpdateTriangleWN(Face* face, int triangle, int value, int operand) {
  if (!face) return E_FAIL;
  face->GetTriangleStateTable()->UpdateWN(triangle, operand, value);
  return S_OK;
}

HRESULT UpdateTriangleOrientedWN(Face* face, int triangle, int value, int operand) {
  if (!face) return E_FAIL;
  // `value` is the number behind the triangle as oriented. If it is inverted, that side is the
  // stored front, and the stored back is the front minus the jump: value 1 with jump 1 stores 0.
  // The jump therefore has to be set before this call.
  if (GetTriangleOrientation(face, triangle) < 0) value -= GetTriangleFirstWN(face, triangle, operand);
  return UpdateTriangleWN(face, triangle, value, operand);
}

bool IsTriangleFirstSideIncluded(const Face* face, int triangle, int operand) {
  // The face-wide and the table test take the same operand index; a touched face without a table
  // includes neither side.
  if (face->IsUntouched()) return face->IsFrontSideIncluded(operand);
  return face->states && face->states->IsFirstSideSet(triangle, operand);
}

bool IsTriangleSecondSideIncluded(const Face* face, int triangle, int operand) {
  if (face->IsUntouched()) return face->IsBackSideIncluded(operand);
  return face->states && face->states->IsSecondSideSet(triangle, operand);
}

HRESULT SetTriangleFirstSideExcluded(Face* face, int triangle, int operand, bool on) {
  if (!face) return E_FAIL;
  face->GetTriangleStateTable()->SetFirstSideExcluded(triangle, operand, on);
  return S_OK;
}

HRESULT SetTriangleSecondSideExcluded(Face* face, int triangle, int operand, bool on) {
  if (!face) return E_FAIL;
  face->GetTriangleStateTable()->SetSecondSideExcluded(triangle, operand, on);
  return S_OK;
}

// ---- volumes ----

void GetTriangleSideVolumes(const Face* face, int triangle, unsigned& back, unsigned& front) {
  // Both start at 0, which is what a null face, or a touched face without volume pairs, returns.
  back = front = 0;
  if (face && face->IsUntouched()) {
    back = face->back;
    front = face->front;
  } else if (face && face->volumePairs) {
    face->volumePairs->GetFirst(triangle, back);
    face->volumePairs->GetSecond(triangle, front);
  }
}

void GetTriangleOrientedSideVolumes(const Face* face, int triangle, unsigned& first, unsigned& second) {
  GetTriangleSideVolumes(face, triangle, first, second);
  // Swapping makes `first` the volume behind the oriented triangle: back 3 and front 0 on an
  // inverted triangle come out as 0 and 3.
  if (GetTriangleOrientation(face, triangle) < 0) std::swap(first, second);
}

unsigned GetTriangleBackVolume(const Face* face, int triangle) {
  unsigned back, front;
  GetTriangleSideVolumes(face, triangle, back, front);
  return back;
}

unsigned GetTriangleFrontVolume(const Face* face, int triangle) {
  unsigned back, front;
  GetTriangleSideVolumes(face, triangle, back, front);
  return front;
}

unsigned GetTriangleBackVolume(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return GetTriangleBackVolume(overlay.GetFace(key.cellId), key.triangle);
}

unsigned GetTriangleFrontVolume(const QORPolyBodyOverlay& overlay, const Triangle& key) {
  return GetTriangleFrontVolume(overlay.GetFace(key.cellId), key.triangle);
}

}  // namespace PolyOverlay
