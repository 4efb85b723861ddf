/*
 * Resets and reads the winding numbers and volumes kept at faces and triangles. The resets also
 * take back the marks for finished operands and known volumes, without which a later propagation
 * would skip them. The functions for the other operand, and those for pairs, deal with operands 0
 * and 1.
 */
#include "PolyOverlayWindingState.h"

#include "PolyOverlayIterators.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

// Holds for operands 0 and 1 alone: 0 gives 1 and 1 gives 0, but 2 would give -1.
int OtherOperand(const QORPolyOverlayFace* face) { return 1 - face->operand->index; }

// Stops at the first failure, so the second number may be left unwritten.
template <class Read>
HRESULT ReadPair(const QORPolyOverlayFace* face, int triangle, int pair[2], Read read) {
  for (int operand = 0; operand < 2; ++operand)
    if (const HRESULT code = read(face, triangle, operand, pair[operand]); FAILED(code)) return code;
  return S_OK;
}

}  // namespace

void ClearVolume(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    face->back = face->front = 0;
    face->FreeVolumePairs();
  }
  overlay.SetState(QORPolyBodyOverlay::VolumesKnown, false);
}

// A negative operand means all of them.
void ResetWindingNumbers(QORPolyBodyOverlay& overlay, int operand) {
  const std::vector<QORPolyOverlayFace*> faces = CollectFaceCells(overlay);
  for (int index = 0; index < overlay.GetNbOperands(); ++index) {
    if (operand >= 0 && index != operand) continue;
    overlay.SetOperandDone(index, false);
    for (QORPolyOverlayFace* face : faces) face->ResetWN(index);
  }
}

void ClearVolumeAndWN(QORPolyBodyOverlay& overlay) {
  ResetWindingNumbers(overlay, -1);
  ClearVolume(overlay);
}

void SeedFaceWindingNumber(QORPolyOverlayFace* face, int windingNumber) {
  face->SetBackWN(windingNumber, OtherOperand(face));
}

// Writes to the table of triangles, so the face has to be a touched one.
HRESULT UpdateOtherOperandWN(QORPolyOverlayFace* face, int triangle, int windingNumber) {
  return face->GetTriangleStateTable()->UpdateWN(triangle, OtherOperand(face), windingNumber);
}

// The flag is asked first, so a number that was not set comes back as UnknownWindingNumber.
int GetOtherOperandSecondWN(const QORPolyOverlayFace* face, int triangle) {
  int back = UnknownWindingNumber;
  if (GetTriangleSideFlag(face, triangle, OtherOperand(face)))
    GetTriangleSecondWN(face, triangle, OtherOperand(face), back);
  return back;
}

// Numbers other than 1 and -1 choose no side: -1 gives -1, but 2 gives 0.
int GetChosenSide(const QORPolyOverlayFace* face, int triangle) {
  const int number = GetOtherOperandSecondWN(face, triangle);
  return number == 1 || number == -1 ? number : 0;
}

HRESULT GetTotalWNPair(const QORPolyOverlayFace* face, int triangle, int pair[2]) {
  return ReadPair(face, triangle, pair, GetTriangleTotalWN);
}

HRESULT GetSecondWNPair(const QORPolyOverlayFace* face, int triangle, int pair[2]) {
  return ReadPair(face, triangle, pair, GetTriangleSecondWN);
}

// Reads the jumps of triangles only. Without a table of states it fails and leaves the pair alone.
HRESULT GetFirstWNPair(const QORPolyOverlayFace* face, int triangle, int pair[2]) {
  if (!face->states) return E_FAIL;
  for (int operand = 0; operand < 2; ++operand) pair[operand] = face->states->GetFirstWN(triangle, operand);
  return S_OK;
}

}  // namespace PolyOverlay
