#pragma once

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "QORBVHTree.h"
#include "QORResult.h"

class QORPolyOverlayDebug;
class QORProgressCallback;

namespace PolyOverlay {

using NodePairFilter = Poly::FunctionRef<bool(const QORBVHNodeConst&, const QORBVHNodeConst&)>;

/// Searches each face of one operand for triangles that cross each other, and enters their contacts into the
/// overlay. The triangles of two different faces are not compared.
///
/// `tree` is that of `BuildOperandBVHTree` over the faces of the operand as they are now.
/// The filter is asked for pairs of its leaves. `mode` holds bits of `SelfIntersectionObserver::Mode`; with
/// `Clearances`, triangles that cover each other within the overlaying tolerance are joined as well. The
/// callback and the debug context may be null.
HRESULT CollectSelfIntersections(QORPolyBodyOverlay& overlay, unsigned operandIndex, const QORBVHTree& tree,
                                 NodePairFilter accept, unsigned mode, QORProgressCallback* progress,
                                 QORPolyOverlayDebug* debug);

}  // namespace PolyOverlay
