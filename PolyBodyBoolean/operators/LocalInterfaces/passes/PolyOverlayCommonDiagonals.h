#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// After tips have been merged, two operands can have the same vertices, but cut a polygon between them along
/// other diagonals. Gives one of them the triangles of the other there, so that both are one surface. Else
/// the two enclose a film, and where their triangles are as narrow as the tolerance, each touches several of
/// the other operand.
///
/// Leaves polygons alone where two diagonals that cross are farther apart than `distance`, and those that an
/// edge crosses in both operands. S_FALSE when nothing has changed.
HRESULT UnifyDiagonals(QORPolyBodyOverlay& overlay, double distance);

}  // namespace PolyOverlay
