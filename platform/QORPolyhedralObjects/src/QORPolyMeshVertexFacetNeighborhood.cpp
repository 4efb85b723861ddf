/*
 * Adds the triangles around a vertex to the caller's list.
 */
#include "QORPolyMeshVertexFacetNeighborhood.h"

HRESULT QORPolyMeshVertexFacetNeighborhood::GetFacets(int vertex, QORRawCollint& facets) const {
  if (facets.IsEmpty()) return _mesh->GetTriangleNeighborsOfVertex(vertex, facets);
  // A separate list keeps the query away from entries already collected.
  QORRawCollint own;
  const HRESULT result = _mesh->GetTriangleNeighborsOfVertex(vertex, own);
  facets.Append(own);
  return result;
}
