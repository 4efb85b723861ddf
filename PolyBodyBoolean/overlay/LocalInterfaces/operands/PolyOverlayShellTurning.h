#pragma once

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// Returns false if no shell of the operand is inside out. It takes a small part of the time of a search for
/// them, but misses those that share vertices with a larger one in the mesh of a face.
bool MayHaveShellInsideOut(const QORPolyOverlayOperand& operand);

/// Gives the closed shells of an operand that are inside out the opposite jumps, so that they enclose the
/// same space as if they were not. `Poly::MeshShells::FindTurned` says which ones are.
void TurnShellsOutwards(QORPolyOverlayOperand& operand);

}  // namespace PolyOverlay
