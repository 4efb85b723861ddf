#pragma once

#include "QORIPolySurfaceVertexFacetNeighborhood.h"

/// The neighbourhood of a mesh that can tell the triangles around a vertex itself. It holds the mesh.
class QOR_EXPORT QORPolyMeshVertexFacetNeighborhood final : public QORIPolySurfaceVertexFacetNeighborhood {
 public:
  explicit QORPolyMeshVertexFacetNeighborhood(const QORIPolyMesh* mesh)
      : QORIPolySurfaceVertexFacetNeighborhood(*mesh), _mesh(mesh) {}
  HRESULT GetFacets(int vertex, QORRawCollint& facets) const override;

 private:
  zul::SharedPtr<const QORIPolyMesh> _mesh;
};
