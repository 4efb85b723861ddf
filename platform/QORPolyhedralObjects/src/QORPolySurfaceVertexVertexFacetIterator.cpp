/*
 * Lists the facets around vertex a that also hold vertex b, none when both are one vertex or the
 * neighborhood fails.
 */
#include "QORPolySurfaceVertexVertexFacetIterator.h"

QORPolySurfaceVertexVertexFacetIterator::QORPolySurfaceVertexVertexFacetIterator(
    const QORIPolyMesh& mesh, const QORIPolySurfaceVertexFacetNeighborhood& neighborhood, int a, int b) {
  static thread_local QORRawCollint facets;  // keeps its memory from call to call
  facets.RemoveAll();
  if (a == b || FAILED(neighborhood.GetFacets(a, facets))) return;
  for (const int facet : facets) {
    int corners[3];
    if (FAILED(mesh.GetTriangle(facet, corners)) || (corners[0] != b && corners[1] != b && corners[2] != b))
      continue;
    // Facets beyond the room of _first go to _more, in the same order.
    if (_count < static_cast<int>(_first.size()))
      _first[_count] = facet;
    else
      _more.push_back(facet);
    ++_count;
  }
}
