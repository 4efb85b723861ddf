#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

/// Repeats an implicit tip or bar on every permanent mate of the bar or triangle on which it lies, and ties
/// all the copies to each other for good. The second argument is the side of its explicit link that lies on
/// that element.
namespace PolyOverlay {

HRESULT PropagatePointOnPermanentMates(QORPolyOverlayTip* tip, QORPolyCopoint* place);
/// The ends of the bar must have been repeated before.
HRESULT PropagateSegmentOnPermanentMates(QORPolyOverlayBar* bar, QORPolyCosegment* stretch);

}  // namespace PolyOverlay
