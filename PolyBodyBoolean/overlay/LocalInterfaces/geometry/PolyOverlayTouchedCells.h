#pragma once

#include "PolyOverlayForward.h"

namespace PolyOverlay {

/// Marks the cells under both sides of a contact as touched. A contact that only stands for one element says
/// nothing of the kind, unless that is a bar inside a face with more than two triangles on it.
void MarkSideCellsOfNewElement(const QORPolyOverlayContact* contact);

}  // namespace PolyOverlay
