#include "PolyOverlayTipFaceCellIterator.h"


#include "PolyOverlayFaceUses.h"
#include "QORPolyOverlayTip.h"

namespace PolyOverlay {

TipFaceCellIterator::TipFaceCellIterator(const QORPolyOverlayTip* tip)
    : TipFaceCellIterator(tip && !tip->IsImplicit() ? tip->cell : nullptr, tip ? tip->index : 0) {}

TipFaceCellIterator::TipFaceCellIterator(QORPolyOverlayCell* cell, int vertex) {
  if (!cell) return;
  const auto add = [this](QORPolyOverlayFace* face, int number) {
    if (number != 0) _items.AppendIfNew({face, number});
  };
  if (QORPolyOverlayFace* const face = cell->AsFace())
    add(face, vertex);
  else if (const QORPolyOverlayEdge* const edge = cell->AsEdge())
    ForEachFaceLine(edge, [&](QORPolyOverlayFace* user, const QORIPolySurfaceVertexLine& line) {
      add(user, line.GetSurfaceVertex(vertex));
    });
  else if (const QORPolyOverlayVertex* const corner = cell->AsVertex())
    ForEachFacePoint(corner, add);
}

}  // namespace PolyOverlay
