#pragma once

#include "PolyOverlayForward.h"

// How the cells of one body hang together, asked of their overlay cells. Nothing here changes the overlay, so
// any number of threads may ask.

namespace PolyOverlay::CellContact {

/// Returns the edge that both cells belong to: one that is a cell itself and has the other at an end, or one
/// that joins two vertices. Null when there is none, and for faces.
QORPolyOverlayEdge* FindCommonEdge(QORPolyOverlayCell* a, QORPolyOverlayCell* b);
/// Returns the first face at b that is also at a, or null. A face is at itself.
QORPolyOverlayFace* FindCommonFace(QORPolyOverlayCell* a, QORPolyOverlayCell* b);
/// Returns the smallest cell on which the mates of two copoints lie, or null.
QORPolyOverlayCell* FindCommonCell(const QORPolyCopoint* a, const QORPolyCopoint* b);

/// Returns true for a cell and itself, for two edges of one face, and for an edge and a face that it bounds.
/// Such cells always touch, so that is no contact.
bool AreAdjacentCells(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b);

}  // namespace PolyOverlay::CellContact
