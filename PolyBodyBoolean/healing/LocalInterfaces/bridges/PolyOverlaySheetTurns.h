#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Turns triangles over, as few as possible, so that each sheet turns one way, and their jumps with them.
/// Making a body manifold would part the sheets there.
HRESULT UnifyTurns(const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
