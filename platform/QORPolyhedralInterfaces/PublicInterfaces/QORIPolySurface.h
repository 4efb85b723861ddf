#pragma once

#include "QORIPolyObject.h"
#include "QORIPolyVertexLayer.h"

class QORIPolyMesh;
class QORIPolySurfaceVertexFacetNeighborhood;
class QORIPolySurfaceVertexIterator;

/// Geometry of a face. Every surface of this library is a triangle mesh; vertices and facets are numbered
/// from 1.
class QOR_EXPORT QORIPolySurface : public QORIPolyObject {
 public:
  QORIPolySurface* CastToPolySurface() override { return this; }
  /// The surface as a triangle mesh, or null; no reference is added and the pointer is the same every time.
  virtual QORIPolyMesh* CastToTriMesh() { return nullptr; }
  const QORIPolyMesh* CastToTriMesh() const { return const_cast<QORIPolySurface*>(this)->CastToTriMesh(); }

  virtual int GetNbVertices() const = 0;
  virtual int GetNbFacets() const = 0;
  virtual zul::SharedPtr<QORIPolySurfaceVertexIterator> GetVertexIterator() const = 0;
  /// Which facets are around a vertex; follows later edits of the surface.
  virtual zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> GetVertexFacetNeighborhood() const = 0;
  /// Positions by vertex number; the layer holds the surface and shows later edits.
  virtual zul::SharedPtr<QORIPolySurfaceVertexPositionConstLayer> GetVertexPositionConstLayer() const = 0;
};
