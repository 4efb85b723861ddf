#pragma once

#include "PolyOverlayForward.h"

// How sides enter and leave the lists of their supports. The context calls this; stages go through the
// context.
//
// The points of a bar always ascend by their second weight, a new one before those equal to it. Any other
// list is ordered by the element's flags:
// - InsertionOrder: as the sides came.
// - neither flag: the element's own contact first, then the others, the newest first.
// - PermanentGroupOrder: likewise, but in the own-dimension list the permanent contacts stand behind the
// mark.

namespace PolyOverlay {

/// Enters the side into the list of its kind: of points, of segments or of patches.
void LinkSide(QORPolyOverlayElement* element, QORPolyOverlayCoelement* side);
void UnlinkSide(QORPolyOverlayElement* element, QORPolyOverlayCoelement* side);

/// Links or unlinks all sides of the contact that belong in a list: one of a single-sided contact, else two.
void LinkSides(QORPolyOverlayContact* contact);
void UnlinkSides(QORPolyOverlayContact* contact);

/// Files the single-sided contact of a tip or bar anew, when it is not at the head of its list.
void MoveOwnContactFirst(QORPolyOverlayElement* element);
/// Files the side anew if its contact is permanent.
void RelinkPermanentSide(QORPolyOverlayElement* element, QORPolyOverlayCoelement* side);

}  // namespace PolyOverlay
