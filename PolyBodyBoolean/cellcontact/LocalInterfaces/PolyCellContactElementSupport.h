#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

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

/// Widens `common` to the smallest element of a triangle that also holds the explicit counterpart of
/// `element`. `common` may start as null. Bar k of the triangle runs from its tip k to the next.
HRESULT GetCommonSubElementInTriangle(QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* const tips[3],
                                      QORPolyOverlayBar* const bars[3], QORPolyOverlayElement* element,
                                      QORPolyOverlayElement*& common);
}  // namespace PolyOverlay::CellContact
