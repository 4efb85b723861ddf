#pragma once

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// Gives the closed shells of an operand that are inside out the opposite jumps, so that they enclose the same
/// space as if they were not. `Poly::MeshShells::FindTurned` says which ones are.
void TurnShellsOutwards(QORPolyOverlayOperand& operand);

}  // namespace PolyOverlay
