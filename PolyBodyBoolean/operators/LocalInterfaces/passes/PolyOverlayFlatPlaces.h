#pragma once

#include <functional>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Prepares flat places in which two operands may lie on each other. Their long triangles would cross each
/// other nearly all. So each operand gets the vertices that the other has there, and where a bar can turn to
/// a shorter diagonal, it does: then most triangles meet only a few, and a cut costs the sum of both, not the
/// product.
///
/// Looks at triangles of both operands whose boxes come within `range` of each other and that the filter, if
/// there is one, accepts; it is asked from several threads at once. `operand` is the one with fewer
/// triangles. No surface moves by more than `distance`. The overlay needs its tree of triangles, which is
/// kept up to date.
HRESULT RefineFlatPlaces(QORPolyBodyOverlay& overlay, int operand, double range, double distance,
                         const std::function<bool(const Triangle&, const Triangle&)>& filter);

}  // namespace PolyOverlay
