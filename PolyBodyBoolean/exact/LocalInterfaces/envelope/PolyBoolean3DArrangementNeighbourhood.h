#pragma once

#include "PolyBoolean3DArrangementMesh.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"

namespace Poly::Boolean3D {

/// Tells which triangles are around a vertex of an arrangement mesh, replaced ones among them, and holds the
/// mesh.
class ArrangementNeighbourhood final : public QORIPolySurfaceVertexFacetNeighborhood {
 public:
  explicit ArrangementNeighbourhood(const ArrangementMesh* mesh)
      : QORIPolySurfaceVertexFacetNeighborhood(*mesh), _mesh(mesh) {}
  HRESULT GetFacets(int vertex, QORRawCollint& facets) const override;

 private:
  zul::SharedPtr<const ArrangementMesh> _mesh;
};

}  // namespace Poly::Boolean3D
