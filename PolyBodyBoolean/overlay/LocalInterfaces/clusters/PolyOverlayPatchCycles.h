#pragma once

#include "PolyOverlayRecords.h"

// The border of a patch ought to be one cycle. An edit that merges points can leave several that touch, or a
// chain.
namespace PolyOverlay {

/// The fewest and the most segments of a border that end at one of its points; 2 and 0 for an empty border.
struct ValenceRange {
  int least = 2, most = 0;
};

ValenceRange GetPatchPointValenceRange(const QORPolyOverlayPatch& patch);
bool IsSimplePatchCycle(const QORPolyOverlayPatch& patch);

/// Adds a patch for each cycle of three or more segments in the border of a prototype.
HRESULT SplitPatchIntoCycles(QORPolyBodyOverlay& overlay, const QORPolyOverlayPatch& prototype);

}  // namespace PolyOverlay
