#pragma once

#include <array>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyIndexGraph.h"
#include "PolyMeshElement32.h"
#include "PolyOverlayKeys.h"
#include "QORIPolyMesh.h"

/// Shows some triangles of an overlay as one mesh, in which each permanent cluster of tips is one vertex.
/// Triangles and vertices are numbered from 1 in the order of their keys. It is a snapshot, and cannot be
/// edited.
class QORPolyOverlayPermanentMesh final : public QORIPolyMesh {
 public:
  /// Both lists ascend. `vertices` are the references of the triangles' corners; a corner that is missing
  /// there gets the number 0.
  QORPolyOverlayPermanentMesh(const QORPolyBodyOverlay& overlay, std::vector<PolyOverlay::Triangle> triangles,
                              std::vector<PolyOverlay::Tip> vertices);

  /// Both return 0 for a key that is not in the mesh.
  int FindVertex(const PolyOverlay::Tip& key) const;
  int FindTriangle(const PolyOverlay::Triangle& key) const;
  const PolyOverlay::Triangle& GetTriangleKey(int triangle) const { return _triangleKeys[triangle - 1]; }

  // These visit what an element of the mesh stands for in the overlay: its permanent mates, then itself. They
  // stop at a failure, and return S_FALSE for an element of another kind. Vertices are told by their own
  // numbers.
  HRESULT VisitVertexElements(Poly::MeshElement32 vertex,
                              Poly::FunctionRef<HRESULT(QORPolyOverlayCell*, int)> visit) const;
  HRESULT VisitBarElements(Poly::MeshElement32 edge,
                           Poly::FunctionRef<HRESULT(QORPolyOverlayCell*, int a, int b)> visit) const;
  /// The sign is +1 for a triangle that turns like that of the mesh, else -1.
  HRESULT VisitTriangleElements(
      Poly::MeshElement32 triangle,
      Poly::FunctionRef<HRESULT(QORPolyOverlayFace*, int triangle, int sign)> visit) const;

  using QORIPolyMesh::GetTriangle;
  HRESULT GetTriangle(int triangle, int& a, int& b, int& c) const override;
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override;
  int GetMaxVertexIndex() const override { return static_cast<int>(_vertexKeys.size()); }
  int GetMaxTriangleIndex() const override { return static_cast<int>(_triangleKeys.size()); }
  int GetNbVertices() const override { return GetMaxVertexIndex(); }
  int GetNbTriangles() const override { return GetMaxTriangleIndex(); }
  HRESULT GetTriangleNeighborsOfVertex(int vertex, QORRawCollint& triangles) const override;
  using QORIPolyMesh::GetTriangleNeighborsOfBar;
  HRESULT GetTriangleNeighborsOfBar(int a, int b, QORRawCollint& triangles) const override;
  zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> GetVertexFacetNeighborhood() const override;

 private:
  bool HasVertex(int vertex) const { return vertex >= 1 && vertex <= GetMaxVertexIndex(); }

  const QORPolyBodyOverlay& _overlay;
  std::vector<PolyOverlay::Triangle> _triangleKeys;
  std::vector<PolyOverlay::Tip> _vertexKeys;
  std::vector<std::array<int, 3>> _corners;
  std::vector<QORMathPoint> _positions;
  Poly::IndexGraph _trianglesAtVertex;  ///< both counted from 0
};
