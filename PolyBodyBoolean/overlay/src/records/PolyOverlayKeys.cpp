/*
 * Builds the value keys from cells or records, where a null cell counts as cell id 0 and a null
 * record leaves the key in its default state.
 */
#include "PolyOverlayKeys.h"

#include "PolyOverlayRecords.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {

Tip::Tip(const QORPolyOverlayCell* cell, int vertex_) : Tip(cell ? cell->id : 0, vertex_) {}

Tip::Tip(const QORPolyOverlayTip* tip) {
  if (tip) *this = Tip(tip->cell, tip->index);
}

Triangle::Triangle(const QORPolyOverlayCell* face, int triangle_)
    : Triangle(face ? face->id : 0, triangle_) {}

Triangle::Triangle(const QORPolyOverlayTriangle* record) {
  if (record) *this = Triangle(record->cell, record->index);
}

Bar::Bar(const QORPolyOverlayCell* cell, int a, int b) : Bar(cell ? cell->id : 0, a, b) {}

Bar::Bar(const QORPolyOverlayCell* cell, int barIndex) {
  int a = 0, b = 0;
  // A failed lookup or an end with number 0 leaves the default key, so a bar with only one end
  // does not arise.
  if (cell && SUCCEEDED(cell->GetBarVertices(barIndex, a, b)) && a != 0 && b != 0) *this = Bar(cell, a, b);
}

Bar::Bar(const QORPolyOverlayBar* bar) {
  if (bar) *this = Bar(bar->cell, bar->vertex[0], bar->vertex[1]);
}

}  // namespace PolyOverlay
