#pragma once

#include "PolyOverlayForward.h"

namespace Poly::Overlay {

/// Returns true if one of the triangles still needs work: it has no area without being marked as flat, or it
/// meets another triangle of the overlay in a place that is neither a common vertex nor a stored point. A
/// search that fails counts as that too. The overlay gets its tree of triangles if it has none.
bool HasConformityIssue(QORPolyBodyOverlay& overlay,
                        const PolyOverlay::KeySet<PolyOverlay::Triangle>& triangles);

}  // namespace Poly::Overlay
