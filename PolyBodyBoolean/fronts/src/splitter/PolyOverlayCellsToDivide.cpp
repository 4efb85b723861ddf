/*
 * Marks as spared the cells that the predicate refuses, unless a higher cell they border is still
 * to be divided.
 */
#include "PolyOverlayCellsToDivide.h"

#include <algorithm>

#include "PolyOverlayCellWalks.h"
#include "PolyOverlayEdgeOrbitFaceIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolyOverlayVolume.h"

namespace PolyOverlay {

void CellsToDivide::Initialize(const QORPolyBodyOverlay& overlay,
                               const std::function<bool(const QORPolyCell&)>& predicate) {
  Reset();
  if (!predicate) return;
  const auto decide = [&](const QORPolyOverlayCell* cell, const auto& higherCells) {
    // A cell without an origin cannot be shown to the predicate, so it stays to be divided.
    if (!cell->origin || predicate(*cell->origin)) return;
    for (const QORPolyOverlayCell* higher : higherCells)
      if (IsToDivide(*higher)) return;
    // Sparing id 7 first gives 8 entries, 0 to 6 false; id 9, past the end, still counts as to be
    // divided.
    _isSpared.resize(std::max<std::size_t>(_isSpared.size(), cell->id + 1));
    _isSpared[cell->id] = true;
  };
  // Higher cells go first: one not yet decided would read as to be divided and keep its borders
  // from being spared.
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    for (const QORPolyOverlayVolume* volume : operand->volumes)
      decide(volume, std::vector<QORPolyOverlayCell*>());
    for (const QORPolyOverlayFace* face : operand->faces) decide(face, FaceVolumeIterator(face));
    for (const QORPolyOverlayEdge* edge : operand->edges) decide(edge, EdgeOrbitFaceIterator(edge));
    for (const QORPolyOverlayVertex* vertex : operand->vertices)
      decide(vertex, VertexEdgeCellIterator(vertex));
  }
}

}  // namespace PolyOverlay
