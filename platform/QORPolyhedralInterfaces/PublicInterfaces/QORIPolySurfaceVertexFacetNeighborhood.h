#pragma once

#include "QORIPolyMesh.h"

/// Tells which triangles and vertices are around a vertex of a mesh, also after edits. Whoever derives from
/// it gives `GetFacets`; the other answers come from that one and the triangles of the mesh.
class QOR_EXPORT QORIPolySurfaceVertexFacetNeighborhood : public QORPolyRefCounted {
 public:
  /// The mesh has to live as long as this object.
  explicit QORIPolySurfaceVertexFacetNeighborhood(const QORIPolyMesh& mesh) : _mesh(mesh) {}

  /// Appends the triangles around a vertex, each once, in ascending number.
  virtual HRESULT GetFacets(int vertex, QORRawCollint& facets) const = 0;

  /// Appends each vertex that a bar joins to this one, once, in the order of the triangles.
  HRESULT GetVertexNeighborsOfVertex(int vertex, QORRawCollint& vertices) const;
  /// Appends the triangles that hold both vertices.
  HRESULT GetFacetsOfBar(int a, int b, QORRawCollint& facets) const;
  bool IsBar(int a, int b) const;
  bool IsBoundaryBar(int a, int b) const;   ///< exactly one triangle lies on it
  bool IsBoundaryVertex(int vertex) const;  ///< some bar at it is a boundary bar
  /// The triangles around the vertex make one open fan or one closed ring.
  bool IsVertexManifold(int vertex) const;

 private:
  const QORIPolyMesh& _mesh;
};
