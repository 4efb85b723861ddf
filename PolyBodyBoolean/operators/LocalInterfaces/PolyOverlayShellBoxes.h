#pragma once

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"

class QORPolyBodyOverlay;

namespace PolyOverlay {

/// Returns the triangles that may meet another shell of their own operand, as far as boxes tell. Solids that
/// overlap within one operand cross there, which nobody notices who cuts it along the other operands alone.
/// Shells that touch in a vertex or along an edge count as two.
KeySet<Triangle> FindTrianglesNearOtherShells(const QORPolyBodyOverlay& overlay);

/// Whether every shell of every operand is turned outwards, and no two of one operand can meet. Only then
/// does a triangle alone tell on which side of it the operand lies. The operands are solids with triangles.
bool AreShellsPlainSolids(const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
