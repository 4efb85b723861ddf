/*
 * Converts the jumps of a triangle between table storage and a short list that holds the non-zero
 * operands only, so that an operand missing from a list means 0.
 */
#include "PolyOverlayTriangleJumps.h"

#include <algorithm>

#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

OperandJumps GetJumps(const TriangleStateTable& states, int triangle) {
  OperandJumps jumps;
  states.ForEachStoredOperand(triangle, [&](int operand) {
    if (const int jump = states.GetFirstWN(triangle, operand); jump != 0) jumps.push_back({operand, jump});
  });
  // Sorted by operand, so equal jumps give equal lists whatever the storage order.
  std::sort(jumps.begin(), jumps.end(),
            [](const OperandJump& a, const OperandJump& b) { return a.operand < b.operand; });
  return jumps;
}

void SetJumps(TriangleStateTable& states, int triangle, const OperandJumps& jumps) {
  // Stored operands missing from the list must drop to 0, or their former jumps would survive. The
  // loop after this one reaches listed operands that had no storage yet.
  states.ForEachStoredOperand(triangle, [&](int operand) {
    const auto isOfOperand = [operand](const OperandJump& entry) { return entry.operand == operand; };
    const OperandJump* const entry = std::find_if(jumps.begin(), jumps.end(), isOfOperand);
    states.SetFirstWN(triangle, operand, entry != jumps.end() ? entry->jump : 0);
  });
  for (const OperandJump& entry : jumps) states.SetFirstWN(triangle, entry.operand, entry.jump);
}

OperandJumps GetTriangleJumps(const QORPolyOverlayFace* face, int triangle) {
  // Until the face is touched, its face-wide jumps hold for each triangle.
  if (!face->IsUntouched() && face->states) return GetJumps(*face->states, triangle);
  OperandJumps jumps;
  for (int operand = 0; operand < static_cast<int>(face->jump.size()); ++operand)
    if (face->jump[operand] != 0) jumps.push_back({operand, face->jump[operand]});
  return jumps;
}

HRESULT SetTriangleJumps(QORPolyOverlayFace* face, int triangle, const OperandJumps& jumps) {
  if (!face) return E_FAIL;
  SetJumps(*face->GetTriangleStateTable(), triangle, jumps);
  return S_OK;
}

}  // namespace PolyOverlay
