#pragma once

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"

class QORPolyBodyOverlay;

namespace PolyOverlay {

/// Returns the triangles that may meet another shell of their own operand, as far as boxes tell. Solids that
/// overlap within one operand cross there, which nobody notices who cuts it along the other operands alone.
/// Shells that touch in a vertex or along an edge count as two.
KeySet<Triangle> FindTrianglesNearOtherShells(const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
