/*
 * Gathers the places, as cell and vertex, that coincide with a given tip, from the mates of the
 * tip's points. Where a vertex has no tip record, the cell that owns the vertex is its single
 * place.
 */
#include "PolyOverlayCoTipIterator.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {

CoTipIterator::CoTipIterator(QORPolyOverlayTip* tip) : _tip(tip) { Reset(); }

CoTipIterator::CoTipIterator(const QORPolyBodyOverlay& overlay, const Tip& key)
    : CoTipIterator(overlay.GetCell(key.cellId), key.vertex) {}

CoTipIterator::CoTipIterator(QORPolyOverlayCell* cell, int vertex) : _vertex(vertex) {
  if (!cell) return;
  _tip = cell->GetTip(vertex);
  if (!_tip) _cell = GetOverlayCellOfVertex(cell, _vertex);
  Reset();
}

void CoTipIterator::Reset() {
  Begin(_tip);
  if (!_tip) return Append(_cell, _vertex);
  for (const QORPolyCopoint* const side : _tip->Points()) {
    const QORPolyOverlayTip* const mate = GetTipOfSide(side->GetMate());
    // A tip in contact with itself would otherwise be added as its own mate.
    if (mate && mate != _tip && !mate->IsImplicit()) Append(mate->cell, mate->index);
  }
}

}  // namespace PolyOverlay
