#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// Gives the sides of a segment that is not stored yet the smallest elements that hold its two ends, side 0
/// within `a` and side 1 within `b`; either may be null. Returns S_FALSE if it begins where it ends. With
/// both elements given it returns E_FAIL when there are no such supports; otherwise a side may be left
/// without one.
HRESULT SetSegmentSupports(QORPolyOverlaySegment& segment, QORPolyOverlayElement* a,
                           QORPolyOverlayElement* b);

/// Moves each side of a patch down to the bar or tip that carries its whole border, if there is one. E_FAIL
/// when a segment of the border has no side there.
HRESULT ReduceSupportsOfPatch(QORPolyOverlayPatch* patch);

}  // namespace PolyOverlay
