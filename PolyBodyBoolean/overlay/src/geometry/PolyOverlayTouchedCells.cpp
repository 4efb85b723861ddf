/*
 * Marks the cells on both sides of a contact as touched; a single-sided contact counts only if it
 * is a segment on a bar of a two-dimensional cell with more than two triangles around that bar.
 */
#include "PolyOverlayTouchedCells.h"

#include "PolyOverlayElementTests.h"
#include "PolyOverlayRecords.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {

namespace {

bool Matters(const QORPolyOverlayContact* contact) {
  if (!contact->IsSingleSided()) return true;
  const QORPolyOverlayBar* bar = contact->IsSegment() ? contact->GetSupport(0)->AsBar() : nullptr;
  return bar && bar->cell->GetDimension() == 2 && HasMoreThanTwoTrianglesAround(bar);
}

}  // namespace

void MarkSideCellsOfNewElement(const QORPolyOverlayContact* contact) {
  for (int side = 0; side < 2; ++side) {
    const QORPolyOverlayElement* support = contact->GetSupport(side);
    // The cell's flag is read first, so a marked cell needs no count of triangles.
    if (support && !(support->cell->flags & QORPolyOverlayCell::Touched) && Matters(contact))
      support->cell->MarkTouched();
  }
}

}  // namespace PolyOverlay
