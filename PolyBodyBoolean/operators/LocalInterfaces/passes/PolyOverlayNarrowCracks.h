#pragma once

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// Returns true if two triangles face each other with next to no gap between them. The sides of a thin wall
/// turn their backs to each other instead.
bool AreSidesOfCrack(const QORPolyBodyOverlay& overlay, const Triangle& a, const Triangle& b,
                     double tolerance);

/// Returns true if an operand has a crack that is narrower than the tolerance.
bool HasCrack(QORPolyBodyOverlay& overlay, double tolerance);

}  // namespace PolyOverlay
