#pragma once

#include <array>

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// For an overlay of two solids: calls back for each triangle, or untouched face (triangle 0), that bounds
/// the region in which their winding numbers are the target's, 0 or 1 each. It stores no winding number, and
/// needs the operands to agree only along the borders of the places where their faces overlap. Of triangles
/// that overlap, those of the first operand are taken.
///
/// E_FAIL when there are not two operands, or what
/// is found around the bars contradicts itself.
HRESULT SolidWNFromSegments(QORPolyBodyOverlay& overlay, std::array<int, 2> target,
                            Poly::FunctionRef<HRESULT(QORPolyOverlayFace*, int triangle)> callback);

}  // namespace PolyOverlay
