#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"

namespace PolyOverlay {

/// Inserts the smallest elements that hold both a and b: the bar between two tips, the triangle of a tip and
/// a bar, and so on. Their records are made when missing. Nothing is found for implicit elements or for those
/// of different operands. With a filter cell, edges and faces are searched only if they are that cell or lie
/// on its border, unless a or b belongs to the face itself.
void FindCommonSupports(QORPolyOverlayElement* a, QORPolyOverlayElement* b, const QORPolyOverlayCell* filter,
                        KeySet<QORPolyOverlayElement*>& supports, bool firstOnly);
/// Returns the first of them, or null.
QORPolyOverlayElement* GetFirstCommonSupport(QORPolyOverlayElement* a, QORPolyOverlayElement* b,
                                             const QORPolyOverlayCell* filter = nullptr);

}  // namespace PolyOverlay
