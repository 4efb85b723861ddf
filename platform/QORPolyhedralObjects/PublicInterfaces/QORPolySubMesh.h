#pragma once

#include <vector>

#include "QORIPolyMesh.h"
#include "QORLazy.h"

/// Chosen triangles of a parent mesh as a surface of their own. Nothing is copied: vertices and triangles
/// keep the parent's numbers, what the parent moves or turns over shows at once, and triangles that it
/// removed are skipped. After other edits of the parent make a new part.
class QOR_EXPORT QORPolySubMesh final : public QORIPolyMesh {
 public:
  /// Without triangles yet, with one reference for the caller; null without a parent.
  static QORPolySubMesh* New(QORIPolyMesh* parent);
  /// The surface as a sub-mesh, or null; also for null.
  static QORPolySubMesh* Cast(QORIPolySurface* surface) { return dynamic_cast<QORPolySubMesh*>(surface); }

  QORIPolyMesh* GetParent() const { return _parent.get(); }  ///< no reference added
  /// Cheapest in ascending number. 1 when the triangle is there already.
  HRESULT AddParentTriangle(int triangle);

  /// E_FAIL for triangles of the parent that are not chosen.
  using QORIPolyMesh::GetTriangle;
  HRESULT GetTriangle(int triangle, int& a, int& b, int& c) const override;
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override;
  int GetMaxVertexIndex() const override { return _parent->GetMaxVertexIndex(); }
  int GetMaxTriangleIndex() const override { return _parent->GetMaxTriangleIndex(); }
  HRESULT SetVertexPosition(int vertex, const QORMathPoint& position) override;
  HRESULT InvertTriangle(int triangle) override;

  /// A layer of its own, else the parent's, which has the same numbers.
  zul::SharedPtr<QORIPolyLayer> GetLayer(const QORPolyClassId& id, const char* name = "") const override;

  int GetNbTriangleSlots() const override { return static_cast<int>(_triangles.size()); }
  int GetTriangleInSlot(int slot) const override;
  /// Only vertices of chosen triangles.
  int GetNbVertexSlots() const override;
  int GetVertexInSlot(int slot) const override;
  zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> GetVertexFacetNeighborhood() const override;
  HRESULT GetTriangleNeighborsOfVertex(int vertex, QORRawCollint& triangles) const override;

 private:
  QORPolySubMesh() = default;
  ~QORPolySubMesh() override = default;
  bool Holds(int triangle) const;
  const std::vector<int>& Vertices() const;

  zul::SharedPtr<QORIPolyMesh> _parent;
  std::vector<int> _triangles;          ///< ascending
  QORLazy<std::vector<int>> _vertices;  ///< of these triangles, ascending; dropped when a triangle is added
};
