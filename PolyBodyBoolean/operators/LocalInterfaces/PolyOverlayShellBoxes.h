#pragma once

#include "PolyThreadMode.h"

class QORPolyOverlayOperand;

namespace PolyOverlay {

/// Returns true if the boxes of two shells of the operand meet. Only then can one cross another, which nobody
/// notices who cuts the operand along other ones alone. Shells that have a point in common count as one.
bool DoShellBoxesMeet(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode);

}  // namespace PolyOverlay
