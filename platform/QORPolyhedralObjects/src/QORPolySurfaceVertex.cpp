/*
 * Ties a point to a numbered vertex of a surface. The position is read from the mesh at each call,
 * so it follows the vertex; other surfaces give E_FAIL.
 */
#include "QORPolySurfaceVertex.h"

#include "QORIPolyMesh.h"

QORPolySurfaceVertex* QORPolySurfaceVertex::New(QORIPolySurface* surface, int vertex) {
  if (!surface) return nullptr;
  auto* const point = new QORPolySurfaceVertex;
  point->_surface = surface;
  point->_vertex = vertex;
  return point;
}

HRESULT QORPolySurfaceVertex::ReadPosition(QORMathPoint& position) const {
  const QORIPolyMesh* const mesh = _surface->CastToTriMesh();
  return mesh ? mesh->GetVertexPosition(_vertex, position) : E_FAIL;
}
