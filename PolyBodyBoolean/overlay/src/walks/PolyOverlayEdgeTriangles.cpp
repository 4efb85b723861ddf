/*
 * Lists the triangles that have a given bar as a side, each with its orientation relative to that
 * bar. A bar in a face is looked up there directly. A bar on an edge is looked up in each face
 * line of that edge, after its vertices are translated to the face's own numbers.
 */
#include "PolyOverlayEdgeTriangles.h"

#include "PolyOverlayMeshRings.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

EdgeTriangles::EdgeTriangles(const QORPolyBodyOverlay& overlay, const Bar& key) {
  Build(overlay.GetCell(key.cellId), key.vertex[0], key.vertex[1]);
}

void EdgeTriangles::Build(const QORPolyOverlayBar* bar) {
  Clear();
  if (bar) Build(bar->cell, bar->vertex[0], bar->vertex[1]);
}

void EdgeTriangles::Build(QORPolyOverlayCell* cell, int a, int b) {
  Clear();
  if (!cell || a == 0 || b == 0) return;
  if (QORPolyOverlayFace* const face = cell->AsFace())
    AddFace(face, a, b);
  else if (const QORPolyOverlayEdge* const edge = cell->AsEdge())
    ForEachEdgeLine(*edge, [&](QORPolyOverlayFace* user, const QORPolySurfaceVertexLine& line) {
      AddFace(user, line.GetSurfaceVertex(a), line.GetSurfaceVertex(b));
    });
}

HRESULT EdgeTriangles::AddFace(QORPolyOverlayFace* face, int a, int b) {
  for (const int triangle : GetTrianglesAtBar(face, a, b)) {
    // Two lines of a seam may run over the same vertices.
    const auto isSame = [&](const OrientedTriangle& other) {
      return other.face == face && other.triangle == triangle;
    };
    // The first entry for a triangle is kept, and its orientation with it.
    if (std::none_of(begin(), end(), isSame)) _items.push_back(OrientedTriangle(face, a, b, face, triangle));
  }
  return S_OK;
}

}  // namespace PolyOverlay
