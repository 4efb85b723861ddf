/*
 * Lists the faces around a tip, each with the number that the vertex has there; null and implicit
 * tips give an empty list.
 */
#include "PolyOverlayTipFaceCellIterator.h"

#include "PolyOverlayIncidentCells.h"
#include "QORPolyOverlayTip.h"

namespace PolyOverlay {

TipFaceCellIterator::TipFaceCellIterator(const QORPolyOverlayTip* tip)
    : TipFaceCellIterator(tip && !tip->IsImplicit() ? tip->cell : nullptr, tip ? tip->index : 0) {}

TipFaceCellIterator::TipFaceCellIterator(QORPolyOverlayCell* cell, int vertex) {
  if (!cell) return;
  ForEachFaceVertex(*cell, vertex, [this](QORPolyOverlayFace* face, int number) {
    // Number 0 stands for no vertex. One face may appear with several numbers.
    if (number != 0) _items.AppendIfNew({face, number});
  });
}

}  // namespace PolyOverlay
