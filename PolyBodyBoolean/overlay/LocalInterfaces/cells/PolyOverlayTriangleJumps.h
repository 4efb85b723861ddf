#pragma once

#include "PolyOverlayForward.h"
#include "PolySmallVector.h"
#include "QORResult.h"

namespace PolyOverlay {

class TriangleStateTable;

/// The jump of a triangle for an operand.
struct OperandJump {
  int operand, jump;

  bool operator==(const OperandJump&) const = default;
};

/// The jumps that are not 0, by ascending operand. Of many operands a triangle has to do with a few, so this
/// is what to read and copy where there may be thousands of them.
using OperandJumps = Poly::SmallVector<OperandJump, 4>;

OperandJumps GetJumps(const TriangleStateTable& states, int triangle);
/// Gives the triangle these jumps, and 0 for all other operands.
void SetJumps(TriangleStateTable& states, int triangle, const OperandJumps& jumps);

/// The same for a triangle of any face, touched or not.
OperandJumps GetTriangleJumps(const QORPolyOverlayFace* face, int triangle);
HRESULT SetTriangleJumps(QORPolyOverlayFace* face, int triangle, const OperandJumps& jumps);

}  // namespace PolyOverlay
