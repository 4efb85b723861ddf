#pragma once

#include "PolyOverlayForward.h"
#include "QORPolyBodyOverlayIterativeBuilder.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Runs passes that are ready but for their doubtful triangles. They cut each operand also along itself, so
/// that what lies in two of its solids counts once. Fails if the tolerance has changed a solid. `debug` may
/// be null.
HRESULT CutOperands(QORPolyBodyOverlay& overlay, QORPolyBodyOverlayIterativeBuilder& passes,
                    QORPolyOverlayDebug* debug);

/// Cuts all operands along each other and along themselves, in one run on exact points. With `onlyBetween` an
/// operand is cut along itself only if it meets itself. `debug` may be null.
HRESULT CutOnExactPoints(QORPolyBodyOverlay& overlay, bool onlyBetween, QORPolyOverlayDebug* debug);

}  // namespace PolyOverlay
