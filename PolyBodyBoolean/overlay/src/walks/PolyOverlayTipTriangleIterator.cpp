/*
 * Lists the triangles around a vertex in all the faces that meet there, each turned so that the
 * vertex comes first.
 */
#include "PolyOverlayTipTriangleIterator.h"

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayMeshRings.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

TipTriangleIterator::TipTriangleIterator(const QORPolyBodyOverlay& overlay, const Tip& key) {
  Append(overlay.GetCell(key.cellId), key.vertex);
}

void TipTriangleIterator::Begin(const QORPolyOverlayTip* tip) {
  Clear();
  if (tip && !tip->IsImplicit()) Append(tip->cell, tip->index);
}

void TipTriangleIterator::Append(QORPolyOverlayCell* cell, int vertex) {
  for (const FaceVertex& at : TipFaceCellIterator(cell, vertex))
    for (const int triangle : GetTrianglesAtVertex(at.face, at.vertex)) {
      // The inner loop runs over the thread's shared list, so nothing in its body may ask for mesh
      // rings again.
      OrientedTriangle around;
      around.face = at.face;
      around.triangle = triangle;
      at.face->mesh->GetTriangle(triangle, around.vertex);
      // The corners are rotated in place, so they must be read first. At vertex 8, corners 7, 8, 9
      // become 8, 9, 7 with code 1.
      around.code = RotateTriangleToVertex(at.vertex, around.vertex);
      _items.push_back(around);
    }
}

}  // namespace PolyOverlay
