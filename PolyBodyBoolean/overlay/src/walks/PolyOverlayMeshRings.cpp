/*
 * Asks a face's mesh for the triangles at a vertex or a bar and returns them in one list per
 * thread.
 */
#include "PolyOverlayMeshRings.h"

namespace PolyOverlay {

namespace {

// The next call of either function on the same thread overwrites the list, so copy what must last
// longer.
QORRawCollint& GetScratch() {
  thread_local QORRawCollint triangles;
  return triangles;
}

}  // namespace

const QORRawCollint& GetTrianglesAtVertex(const QORPolyOverlayFace* face, int vertex) {
  QORRawCollint& triangles = GetScratch();
  face->mesh->GetTriangleNeighborsOfVertex(vertex, triangles);
  return triangles;
}

const QORRawCollint& GetTrianglesAtBar(const QORPolyOverlayFace* face, int a, int b) {
  QORRawCollint& triangles = GetScratch();
  face->mesh->GetTriangleNeighborsOfBar(a, b, triangles);
  return triangles;
}

}  // namespace PolyOverlay
