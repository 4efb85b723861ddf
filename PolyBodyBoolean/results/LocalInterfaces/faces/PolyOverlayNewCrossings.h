#pragma once

#include <vector>

#include "QORPolyOverlayBodyBuilder.h"

namespace PolyOverlay {

/// Returns true if chosen triangles cross or cover each other although no operand does so by itself. Searches
/// only those that have been cut or moved by a contact, and pairs from different operands.
bool HasNewCrossing(const QORPolyBodyOverlay& overlay,
                    const std::vector<QORPolyOverlayBodyBuilder::FaceToAdd>& faces);

}  // namespace PolyOverlay
