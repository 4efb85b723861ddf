#pragma once

#include "PolyOverlayForward.h"

namespace PolyOverlay::CellContact {

/// Returns the bar or triangle of a face along which the straight way between two tips runs; null when there
/// is none.
///
/// `onElement` becomes false when the result is the whole bar between the two tips, or null. `orientation`
/// becomes +1 when the way runs as the bar does, -1 against it, and 0 for a triangle.
const QORPolyOverlayElement* FetchOverlayElementSupport(const QORPolyOverlayTip& first,
                                                        const QORPolyOverlayTip& second,
                                                        const QORPolyOverlayFace& face, bool& onElement,
                                                        int& orientation);

}  // namespace PolyOverlay::CellContact
