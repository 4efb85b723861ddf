#pragma once

#include <array>

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "QORResult.h"

class QORBVHTree;

namespace PolyOverlay {

/// For an overlay of two solids: calls back for each triangle, or untouched face (triangle 0), that bounds
/// the region in which their winding numbers are the target's, 0 or 1 each. It stores no winding number, and
/// needs the operands to agree only along the borders of the places where their faces overlap. Of triangles
/// that overlap, those of the first operand are taken.
///
/// The tree is that of the second operand's faces, or null. E_FAIL when there are not two operands, or what
/// is found around the bars contradicts itself.
HRESULT SolidWNFromSegments(QORPolyBodyOverlay& overlay, const QORBVHTree* treeOfSecond,
                            std::array<int, 2> target,
                            Poly::FunctionRef<HRESULT(QORPolyOverlayFace*, int triangle)> callback);

}  // namespace PolyOverlay
