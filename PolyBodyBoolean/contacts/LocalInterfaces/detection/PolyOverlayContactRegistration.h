#pragma once

#include "PolyOverlayContactRecord.h"

namespace PolyOverlay {

class TipPlaces;

/// Enters a contact record into the overlay: a point for each of its points, a segment between each two that
/// follow each other, and a patch for an overlap. The elements on which these lie get their records, and the
/// points of the record become registered. In permanent mode points snap to tips and segments are laid on
/// bars between them. Returns S_OK or S_FALSE; what was added before a failure stays. Who registers many
/// contacts hands in the places of the tips.
HRESULT RegisterContact(ContactRecord& record, QORPolyBodyOverlay& overlay, bool permanent,
                        TipPlaces* places = nullptr);

}  // namespace PolyOverlay
